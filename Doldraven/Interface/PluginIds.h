// The ids of all plug-ins, by which the application, other plug-ins and remote clients name them. They are
// also stored in settings, so an id never changes.
#pragma once

namespace PluginId {

// Effects on sound
inline constexpr char Scenario[] = "e7cb284c-0b7d-11ee-be56-0242ac120002";
inline constexpr char NoiseSuppression[] = "3f53768b-1bbb-45e0-81ff-a50116dd1f9b";
inline constexpr char NoiseGate[] = "F165C273-2931-458F-9F4E-FD00871F3F19";
inline constexpr char DeEsser[] = "52c46a28-8943-45ef-bfd2-e11fb957795f";
inline constexpr char VoiceEffects[] = "1C79770B-82F3-45D1-9A7C-153011EB862B";
inline constexpr char Reverb[] = "971FE259-C292-49A2-B34D-9EB57D840AFB";
inline constexpr char Compressor[] = "9ACA34EE-09C5-45B8-9B0C-1E0399FADC98";
inline constexpr char Equalizer[] = "4a75dc5a-88c2-478d-902e-15a5d220a7f8";
inline constexpr char AudioProfile[] = "69702830-D520-4A2E-8225-5210460404AD";

// Effects on the picture, and the pages of a camera
inline constexpr char BasicControls[] = "8e7c0d53-fe80-11ee-be57-0242ac120003";
inline constexpr char AdvancedControls[] = "8e7c0d54-fe81-11ef-be58-0242ac120004";
inline constexpr char FacialEffects[] = "9C58E2A0-3804-4BF9-A179-0526CBF61A92";
inline constexpr char Focus[] = "8e7c0d55-fe82-11eg-be59-0242ac120005";
inline constexpr char AutoFraming[] = "D4D355CE-E40F-4FF0-BC76-524C7D07D670";
inline constexpr char Keystone[] = "A45398A5-4D0D-44C1-9910-038074C42B0B";
inline constexpr char BackgroundRemoval[] = "F91C7BC4-495C-4F2D-88AF-0B5318E6833F";
inline constexpr char VideoDetails[] = "88d9163f-af1f-4ef1-a496-ed3d05891bd8"; // noise reduction
inline constexpr char SuperResolution[] = "45cbc834-e823-4e97-9974-94bdf334698f";
inline constexpr char HdrToneMapping[] = "4k6j1e25-ad39-12je-ge23-5193qd120402";
inline constexpr char SourceSettings[] = "d88ddd4c-08ef-11ee-be56-0242ac120002";

// Pages for devices
inline constexpr char HotButton[] = "9b32fca8-9b27-4789-8261-dd71ae5c43ef";
inline constexpr char ResolutionLock[] = "2766420f-9c07-4d9c-bccf-4c3f4da792eb";

// These are delivered separately.
inline constexpr char Crop[] = "6D934262-AE5F-40C5-9293-C7EDBEB7153F";
inline constexpr char RtxBackground[] = "B8D59EBC-0C8C-46F9-92B8-3A162DFFD6D9";
inline constexpr char ColorLut[] = "2c6b64a9-1e5f-45ea-84aa-dd0159a653ec";
inline constexpr char LongLeg[] = "93B03CEG-3F52-4A29-B9C3-1DEE4716C2D5";
inline constexpr char ColorCorrection[] = "93B03CEF-3F51-4A28-B9C2-1DEE4716C2D4";

} // namespace PluginId
