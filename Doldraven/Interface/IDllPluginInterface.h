// The callbacks through which plug-ins report analytics events to the application.
#pragma once
#include <QString>

class IDllPluginInterface {
public:
    virtual void sendDllPropertyValue(const QString& eventName, const QString& deviceName, bool on, int value,
                                      const QString& description2, int value2) = 0;
    virtual void sendDllPropertyStringValue(const QString& eventName, const QString& deviceName, bool on,
                                            int value, const QString& description2,
                                            const QString& value2) = 0;

protected:
    ~IDllPluginInterface() = default;
};
