// opencv-client WIDTH HEIGHT FILE: writes the frames of camera 42 to a file, as BGR.
#include <fstream>
#include <opencv2/videoio.hpp>

int main(int count, char** arguments)
{
    if (count != 4) return 2;
    std::ofstream file(arguments[3], std::ios::binary);
    cv::VideoCapture camera(42, cv::CAP_V4L2);
    camera.set(cv::CAP_PROP_FRAME_WIDTH, std::stoi(arguments[1]));
    camera.set(cv::CAP_PROP_FRAME_HEIGHT, std::stoi(arguments[2]));
    camera.set(cv::CAP_PROP_FPS, 60);
    for (cv::Mat frame; file && camera.read(frame);)
        file.write(frame.ptr<char>(), frame.dataend - frame.datastart);
    return 1;
}
