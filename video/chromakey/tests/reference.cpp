#include "video/chromakey/tests/reference.h"
#include <algorithm>
#include <cmath>
#include <vector>

namespace vc::video::reference {

bool closeCall;

namespace {

using std::abs, std::hypot, std::max, std::min, std::pow;
namespace ch = channel;

bool less(double a, double b)
{
    if (abs(a - b) < 1e-7) return false; // equal but for rounding
    closeCall |= abs(a - b) < 1e-5;
    return a < b;
}
double sat(double v)
{
    return std::clamp(v, 0., 1.);
}
double mix(double a, double b, double t)
{
    return a + t * (b - a);
}
double smooth(double t)
{
    return sat(t) * sat(t) * (3 - 2 * sat(t));
}

struct Px {
    double r, g, b, a = 1;
    Px map(const auto& f) const { return {f(r), f(g), f(b), a}; }
    double dot(double x, double y, double z) const { return r * x + g * y + b * z; }
    double hi() const { return max({r, g, b}); }
    double lo() const { return min({r, g, b}); }
    double spread() const { return hi() - lo(); }
    double y() const { return dot(0.299, 0.587, 0.114); }
    double cb() const { return dot(-0.169, -0.331, 0.5); }
    double cr() const { return dot(0.5, -0.419, -0.081); }
    double s() const { return hi() > 1e-10 ? spread() / hi() : 0; }
    double l() const { return (hi() + lo()) / 2; }
    double hslS() const { return spread() <= 1e-6 ? 0 : spread() / (l() <= 0.5 ? 2 * l() : 2 - 2 * l()); }
    double h() const
    {
        const double d = spread();
        if (d <= 1e-10) return 0;
        const double sixths = r == hi() ? (g - b) / d : g == hi() ? (b - r) / d + 2 : (r - g) / d + 4;
        return sixths / 6 - std::floor(sixths / 6);
    }
    Px operator-(const Px& o) const { return {r - o.r, g - o.g, b - o.b}; }
    double sum() const { return abs(r) + abs(g) + abs(b); }
    Px toward(const Px& o, double t) const { return {mix(r, o.r, t), mix(g, o.g, t), mix(b, o.b, t), a}; }
    Px towardAll(const Px& o, double t) const { return toward(o, t).with(mix(a, o.a, t)); }
    Px with(double alpha) const { return {r, g, b, alpha}; }
    operator Texel() const { return {b, g, r, a}; }
};

Px fromHsv(double h, double s, double v)
{
    return Px{5, 3, 1}.map([&](double n) {
        const double k = std::fmod(n + 6 * h, 6);
        return v - v * s * sat(min(k, 4 - k));
    });
}
Px fromHsl(double h, double s, double l)
{
    return fromHsv(h, 1, 1).map([&](double pure) { return l + (pure - 0.5) * s * (1 - abs(2 * l - 1)); });
}
Px linear(const Px& c)
{
    return c.map([](double v) { return v <= 0.04045 ? v / 12.92 : pow((v + 0.055) / 1.055, 2.4); });
}
Px srgb(const Px& c)
{
    return c.map(sat).map(
        [](double v) { return v <= 0.0031308 ? 12.92 * v : 1.055 * pow(v, 1 / 2.4) - 0.055; });
}
Px xyz(const Px& c)
{
    return {c.dot(0.4124564, 0.3575761, 0.1804375), c.dot(0.2126729, 0.7151522, 0.072175),
            c.dot(0.0193339, 0.119192, 0.9503041)};
}
Px unXyz(const Px& c)
{
    return {c.dot(3.2404542, -1.5371385, -0.4985314), c.dot(-0.969266, 1.8760108, 0.041556),
            c.dot(0.0556434, -0.2040259, 1.0572252)};
}

struct Lab {
    double l, a, b; // l from 0 to 1
};
Lab lab(const Px& c)
{
    const Px p = xyz(linear(c));
    const Px f = Px{p.r / 0.95047, p.g, p.b / 1.08883}.map(
        [](double t) { return t > 0.008856 ? std::cbrt(t) : 7.787 * t + 16. / 116; });
    return {1.16 * f.g - 0.16, 500 * (f.r - f.g), 200 * (f.g - f.b)};
}
Px unLab(const Lab& c)
{
    const double y = (c.l + 0.16) / 1.16;
    const Px p = Px{y + c.a / 500, y, y - c.b / 200}.map(
        [](double t) { return t * t * t > 0.008856 ? t * t * t : (t - 16. / 116) / 7.787; });
    return srgb(unXyz({p.r * 0.95047, p.g, p.b * 1.08883}));
}
Lab lifted(const Lab& c, double exponent)
{
    return {mix(pow(max(c.l, 0.), exponent), c.l, smooth((c.l - 0.026) / 0.948)), c.a, c.b};
}

double ciede2000(const Lab& p, const Lab& q)
{
    const auto cosine = [](double degrees) { return std::cos(degrees * M_PI / 180); };
    const auto weight = [](double c) { return std::sqrt(pow(c, 7) / (pow(c, 7) + pow(25, 7))); };
    const double g = 1.5 - 0.5 * weight((hypot(p.a, p.b) + hypot(q.a, q.b)) / 2);
    const double c1 = hypot(p.a * g, p.b), c2 = hypot(q.a * g, q.b), c = (c1 + c2) / 2;
    const double h1 = std::atan2(p.b, p.a * g) * 180 / M_PI,
                 turn = std::remainder(std::atan2(q.b, q.a * g) * 180 / M_PI - h1, 360);
    const double h = std::fmod(h1 + turn / 2 + 720, 360), l = pow((p.l + q.l) * 50 - 50, 2);
    const double t = 1 - 0.17 * cosine(h - 30) + 0.24 * cosine(2 * h) + 0.32 * cosine(3 * h + 6) -
                     0.2 * cosine(4 * h - 63);
    const double dl = (q.l - p.l) * 100 / (1 + 0.015 * l / std::sqrt(20 + l)),
                 dc = (c2 - c1) / (1 + 0.045 * c);
    const double dh = 2 * std::sqrt(c1 * c2) * cosine(90 - turn / 2) / (1 + 0.015 * c * t);
    return std::sqrt(dl * dl + dc * dc + dh * dh -
                     2 * weight(c) * cosine(90 - 60 * std::exp(-pow((h - 275) / 25, 2))) * dc * dh);
}

struct At {
    const KeyJob& job;
    int x, y;

    double operator()(const Texels& p, int channel, int dx = 0, int dy = 0) const
    {
        return p.origin ? (*p.at(std::clamp(x + dx, 0, p.width - 1), std::clamp(y + dy, 0, p.height - 1)) >>
                               channel &
                           255) /
                              255.
                        : 0;
    }
    Px px(const Texels& p, int dx = 0, int dy = 0) const
    {
        return {(*this)(p, ch::red, dx, dy), (*this)(p, ch::green, dx, dy), (*this)(p, ch::blue, dx, dy),
                (*this)(p, ch::alpha, dx, dy)};
    }
    double layer(double a, double b) const
    {
        const int type = job.config.shadowLayerType;
        const double t = type == 1 ? double(y) / job.frame.height : double(x) / job.frame.width,
                     p = job.config.shadowLayerLinePosition;
        return type == 0 || t <= p - 0.1 ? a : t > p + 0.1 ? b : mix(a, b, (t - p + 0.1) * 5);
    }

    const ChromaKeyProcessorConfig& c = job.config;
    const int step = job.frame.width >= 3840 ? 2 : 1;
    const Px f = px(job.frame), b = px(job.plate.colour);
    const double s = layer(c.shadowStrength, c.shadowStrength2), sm = layer(c.shadowSmooth, c.shadowSmooth2);
};

std::vector<std::pair<int, int>> grid(int radius, int spacing = 1)
{
    std::vector<std::pair<int, int>> offsets;
    for (int j = -radius; j <= radius; ++j)
        for (int i = -radius; i <= radius; ++i) offsets.emplace_back(i * spacing, j * spacing);
    return offsets;
}

double softKey(const Px& f, const Px& r, double t)
{
    const double d = hypot((f - r).cb(), (f - r).cr()), k = min(5 * t, 1.);
    return max({smooth((1000 * d - (600 - 400 * k)) / (100 - 50 * k)), 0.5 * smooth(abs((f - r).y()) * 5),
                sat((d - 2.5 * t) * 20)});
}

Px hueAdjusted(const Px& frame)
{
    const Px f = unLab(lifted(lab(frame), 2. / 3));
    const double h = f.h(), g = 1. / 3 + (max(h, 1. / 3) - 1. / 3) * 0.4, c = 0.4 + (h - 0.5) * 1.6;
    if (h < 0.32333335 || h > 0.6666667) return f;
    return fromHsv(h <= 0.34333333 ? mix(h, g, smooth((h - 0.32333335) * 50))
                   : h < 0.49      ? g
                   : h <= 0.51     ? mix(g, c, smooth((h - 0.49) * 50))
                                   : c,
                   f.s(), f.hi());
}

double refinedMatte(const At& at, double m)
{
    const KeyJob& job = at.job;
    if (at.c.edgeErosion >= 0.75f) {
        const auto v = [&](int i, int j) { return at(job.eroded, ch::looseMatte, i * at.step, j * at.step); };
        double all = 0, soft = 0, count = 0, gx = 0, gy = 0;
        for (const auto& [i, j] : grid(2)) {
            all += v(i, j) / 25;
            if (v(i, j) <= 0.99999) soft += v(i, j), ++count;
        }
        for (const auto& [i, j] : grid(1)) gx += v(i, j) * i * (2 - abs(j)), gy += v(i, j) * j * (2 - abs(i));
        const double target = min({sat(m), all * (1 - 0.5 * (abs(gx) + abs(gy))), count ? soft / count : m});
        if (at.x >= 1 && at.y >= 1 && at.x <= job.frame.width - 2 && at.y <= job.frame.height - 2)
            m = mix(m, target, sat((at.c.edgeErosion - 0.75) * 4));
        m = max(m, at(job.eroded, ch::tightMatte));
    }
    double v = 1, motion = 0;
    for (const auto& [i, j] : grid(2, 6 * at.step))
        if (const double loose = at(job.eroded, ch::looseMatte, i, j);
            at(job.holes, ch::hole, i, j) > 0 && at(job.holes, ch::holeMean, i, j) == loose &&
            !less(v, loose))
            v = (v + loose) / 2;
    if (const double mean = at(job.holes, ch::holeMean); m < mean && v != 1 && m < v) m = min(mean, v);
    if (const double centre = at(job.keyed, ch::matte); centre < m) m = (centre + m) / 2;
    for (const int i : {-3, -1, 1, 3})
        for (const int j : {-3, -1, 1, 3})
            motion += (at.px(job.frame, i, j) - at.px(job.previousFrame, i, j)).sum();
    const double p = at(job.previousOutput, ch::alpha);
    return motion < 0.16 ? (2 * min(p, m) + max(p, m)) / 3 : m;
}

Px despilled(const At& at)
{
    const bool blue = at.c.isBlueScreen;
    const double cb = at.f.cb() + 0.5, cr = at.f.cr() + 0.5, cbB = at.b.cb() + 0.5, crB = at.b.cr() + 0.5,
                 y = at.f.y();
    if (blue ? cb < cr : cb + cr > 1) return at.f;
    const auto rgb = [&](double b, double r) {
        return Px{y + 1.402 * (r - 0.5), y - 0.344 * (b - 0.5) - 0.714 * (r - 0.5), y + 1.772 * (b - 0.5)};
    };
    const double far = min(abs((blue ? cb - cr : cb + cr) - 1) * 5, 1.);
    const double p = (blue ? cb - cr : cb + cr - 1) / 2, pB = (blue ? cbB - crB : cbB + crB - 1) / 2;
    const double k = (rgb(cb - p, cr - p) - at.f).sum() * (blue ? 30 : 15) *
                     (less(cbB, crB) ? at.c.colorPressRed : at.c.colorPressBlueGreen) / 3.3;
    const double pressed = mix(cb - p, (cb - p) / (2 * (cbB - pB)), k);
    const Px s = rgb(pressed, 1 - pressed);
    return fromHsv(s.h(), s.s() * (1 - (blue ? 1 - far : far) / 3), s.hi());
}

Px graded(const At& at, Px c)
{
    const auto scaled = [](const Lab& v, double k) {
        return unLab({v.l, std::clamp(v.a * k, -128., 127.), std::clamp(v.b * k, -128., 127.)});
    };
    double wide = 0, fine = 0;
    for (const auto& [i, j] : grid(3)) {
        const double l = lab(at.px(at.job.frame, i, j)).l;
        wide += l * std::exp(-(i * i + j * j) / 9.) * 0.04326209;
        fine += l * std::exp(-(i * i + j * j) / 2.) * 0.15924112;
    }
    Lab v = lab(c);
    c = scaled(v, 1 + 0.352 * (1 - std::exp(-0.0018033688 * (pow(v.a - 15, 2) + pow(v.b - 20, 2)))) *
                          (1 - hypot(v.a, v.b) / 150));
    const Px curved = c.map([](double u) { return (pow(u, 0.895) + pow(u, 1.105)) / 2; });
    v = lifted(
        lab(curved.map([&](double u) { return min(curved.y() > 0.001 ? u * c.y() / curved.y() : u, 1.); })),
        0.8896797);
    v = lab(
        unLab(v).toward(unLab({sat(v.l + std::clamp(1.344 * (v.l - wide), -0.136, 0.136)), v.a, v.b}), 0.16));
    c = srgb(
        linear(unLab({sat(v.l + 0.2 * (v.l - fine)), v.a, v.b})).map([](double u) { return u * 1.0352649; }));
    v = lab(srgb(
        linear(scaled(lab(c), 1.015)).map([](double u) { return (min(u + 0.02, 1.) - 0.5) * 1.05 + 0.5; })));
    if (v.l > 0.5) v.l -= 0.2 * (v.l - 0.5) * (1 - v.l);
    if (v.l < 0.5) v.l -= 0.2 * (0.5 - v.l) * v.l;
    c = linear(unLab(v));
    const Px p = xyz(c),
             k{p.dot(0.8951, 0.2664, -0.1614) * 0.9549869, p.dot(-0.7502, 1.7135, 0.0367) * 1.0087253,
               p.dot(0.0389, -0.0685, 1.0296) * 1.2534246};
    return srgb(
        c.toward(unXyz({k.dot(0.9869929, -0.1470543, 0.1599627), k.dot(0.4323053, 0.5183603, 0.0492912),
                        k.dot(-0.0085287, 0.0400428, 0.9684867)}),
                 0.4));
}

} // namespace

Texel keyed(const KeyJob& job, int x, int y)
{
    const At at{job, x, y};
    const Px f = at.c.enableHueAdjustment ? hueAdjusted(at.f) : at.f,
             r = at.c.enableHueAdjustment ? at.px(job.adjustedPlate.colour) : at.b;
    const double level = at.c.backgroundRemoveLevel, d = hypot((f - r).cb(), (f - r).cr());
    double key = max((hypot(f.cb() + 0.5, f.cr() + 0.5) - hypot(r.cb() + 0.5, r.cr() + 0.5) - level / 3) * 10,
                     sat((d - 2.5 * level) * 20));
    if (const double a3 = softKey(f, r, sat(level + 0.1));
        a3 < key && less(f.r, f.g) && less(f.b, f.g) && less(r.hi(), f.hi()))
        key = mix(key, a3, sat(2 * f.g - f.r - f.b));
    const auto doubled = [](const Px& c) {
        return c.map([](double v) { return sat(2 * (v - 0.5) + 0.5); }).l();
    };
    double shadowed = key;
    if (key < 1 && less(doubled(f), doubled(r))) {
        double candidate = softKey(f, r, at.sm * 0.3 + 0.05);
        if (key < candidate) candidate = 0.99 * sat(mix(key, candidate, at.s));
        shadowed = max(key, candidate);
    }
    double matte =
        sat(mix(shadowed, 1, min(smooth((f.l() - 0.6) * 2.5) * (1 - smooth(f.hslS() * 2.857)) * 5, 1.)));
    if (!less(at.c.shadowLowerBound * 0.5, matte)) matte = 0;
    if (!less(matte, at.c.shadowUpperBound * 0.5 + 0.5)) matte = 0.99;
    return {at.c.highPerformanceMode ? f.g : ciede2000(lab(f), lab(r)), key, shadowed - key, matte};
}

Texel holes(const KeyJob& job, int x, int y)
{
    const At at{job, x, y};
    double mean = 0, count = 0;
    for (const auto& [i, j] : grid(2, 2 * at.step))
        mean += at(job.keyed, ch::matte, i, j) * 0.0396, count += at(job.keyed, ch::shadow, i, j) > 0;
    if (at.c.edgeErosion == 0 && count > 2.5 && less(at(job.keyed, ch::matte), mean))
        return {1, mean, NAN, NAN};
    return {double(at(job.keyed, ch::shadow) > 0), at(job.keyed, ch::matte), NAN, NAN};
}

Texel eroded(const KeyJob& job, int x, int y)
{
    const At at{job, x, y};
    const Px spared{at.c.edgeProtectionColorRed, at.c.edgeProtectionColorGreen, at.c.edgeProtectionColorBlue};
    const double m = at(job.keyed, ch::matte), difference = at(job.keyed, ch::difference),
                 erosion = at.c.edgeErosion;
    double count = 0, nearest = 50, middle = 1, low = 1, loose = m;
    for (const auto& [i, j] : grid(2)) {
        const double dx = i * 2.5 * at.step, dy = j * 2.5 * at.step,
                     mean = at(job.holes, ch::holeMean, int(dx), int(dy));
        const Px f = at.px(job.frame, int(dx), int(dy));
        count +=
            less((f - spared).sum(), at.c.edgeProtectionStrength) && (less(f.h(), 0.2) || less(0.45, f.h()));
        if (at(job.keyed, ch::key, int(dx), int(dy)) < 0.5) nearest = min(nearest, hypot(dx, dy));
        if (mean < 0.5) middle = (middle + mean) / 2;
        if (mean < 0.25) low = (low + mean) / 2;
    }
    if (5 * low < middle) low = middle;
    if (const double r = sat((erosion - 0.5) * 4) * 5 / std::sqrt(2); difference < m && nearest < r) {
        const double v = mix(m, difference, pow(1 - sat(5 * count / 25), 2) * (1 - nearest / r));
        loose = v < low ? min(m, low) : v;
    }
    nearest = 100;
    for (const auto& [i, j] : grid(3 * at.step))
        if (at(job.keyed, ch::key, i, j) < 0.1) nearest = min(nearest, hypot(i, j));
    const double k = softKey(at.f, at.b, sat(at.c.backgroundRemoveLevel + 0.1));
    return {NAN, at(job.holes, ch::holeMean),
            nearest < 4.2426 && k < loose ? mix(loose, k, (1 - nearest * 0.2357) * sat(2 * erosion - 1) * 5)
                                          : loose,
            loose};
}

Texel mainPass(const KeyJob& job, int x, int y)
{
    const At at{job, x, y};
    const auto& c = at.c;
    const Px f = at.f, b = at.b, d = f - b;
    double m = c.highPerformanceMode ? at(job.keyed, ch::matte) : at(job.eroded, ch::looseMatte);
    if (at.s > 0.5 && m < 0.95) {
        const auto light = [](const Px& p) {
            return p.map([](double v) { return pow(v, 2.2); }).dot(0.2126, 0.7152, 0.0722) + 0.0001;
        };
        const double r = max(1 - 0.9 * light(f) / light(b), 0.),
                     g = r <= 0.064 || !less(pow(0.009, 1. / 6), r + 0.156) ? 0 : pow(r + 0.156, 2);
        m = mix(
            m,
            min(pow(hypot(d.y(), d.dot(-0.168736, -0.331264, 0.5), d.dot(0.5, -0.418688, -0.081312)) * 4.98 +
                        g,
                    3),
                0.99),
            (at.s - 0.5) * 2);
    }
    Px out = despilled(at).with(c.highPerformanceMode ? m : refinedMatte(at, m));
    const double changed = min((f - out).sum(), 1.);
    double w = 0;
    for (int k = 0; k < 5; ++k) {
        const ColorProtectionConfig& e = c.colorProtectionConfig[k];
        if (!e.enable || at(job.colourRegions[k], ch::red) == 0) continue;
        w = max(w, sat((1 - pow(min((f - Px{e.red, e.green, e.blue}).sum() * 1.1111, 1.), 2)) * 2 *
                       e.strength * min(f.s() / 0.3, 1.) * min(f.hi() / 0.3, 1.)));
        if (!(e.enableTargetColor && e.useTargetColorOnly)) out = out.toward(f, w);
        if (e.enableTargetColor) out = out.toward({e.targetRed, e.targetGreen, e.targetBlue}, w * changed);
        if (!e.preserveTransparency) out.a = mix(out.a, 1, w);
    }
    if (less(at(job.keyed, ch::difference), c.smokeSmooth) && abs(d.g) < 0.05 && d.r > -0.01 && d.b > -0.01 &&
        less(abs(f.h() - b.h()), 0.02) && less(f.s(), b.s()))
        out = {1, 1, 1,
               max(max({abs(d.r), abs(d.g), abs(d.b)}) * min(3. * c.smokeSmooth, 2.) - 0.1, 0.) * 1.1111};
    const auto outside = [&](double v, double low, double high) {
        return less(v, low) || less(high + 0.01 * c.isBlueScreen, v);
    };
    if (outside(b.h(), c.minH, c.maxH) || outside(b.s(), c.minS, c.maxS) || outside(b.hi(), c.minV, c.maxV))
        out = f;
    return out.towardAll(f, c.highPerformanceMode && c.enableStaticProtection ? at(job.staticRegion, ch::red)
                                                                              : 0);
}

Texel hair(const KeyJob& job, int x, int y)
{
    const At at{job, x, y};
    std::vector<double> values;
    for (const auto& [i, j] : grid(2, 5 * at.step))
        values.push_back(abs(at(job.frame, ch::green, i, j) - at(job.plate.colour, ch::green, i, j)));
    double centres[] = {values[0], values[13]};
    for (int round = 0, moved = 1; round < 10 && moved; ++round) {
        std::ranges::sort(centres);
        double sums[2] = {}, counts[2] = {};
        for (const double v : values) {
            const bool second = less(abs(v - centres[1]), abs(v - centres[0]));
            sums[second] += v, ++counts[second];
        }
        moved = 0;
        for (const int i : {0, 1})
            if (counts[i])
                moved |= abs(sums[i] / counts[i] - centres[i]) >= 0.001, centres[i] = sums[i] / counts[i];
    }
    const Px d = at.f - at.b;
    const double k = sat(at.sm * 0.45 + 0.6), a = at(job.main, ch::alpha);
    double h = sat(abs(d.g) - min(centres[0], centres[1])) * 5 - (1 - k);
    if (less(0.3, h)) h = max((h + a) / 2, 0.3);
    double h2 = h - (1 - max(k - 0.1, 0.));
    if (h2 > 0.3) h2 = max((h2 + max(h, a)) / 2, 0.3);
    return {max({h2, h, a}), (2 * abs(d.y()) - abs(d.cb()) - abs(d.cr())) * 13.14, NAN, NAN};
}

Texel edges(const KeyJob& job, int x, int y)
{
    const At at{job, x, y};
    const auto& c = at.c;
    const int screen = c.isBlueScreen ? ch::blue : ch::green;
    const Px m = at.px(job.main);
    double lead = at(job.hair, ch::lumaLead), sharp = 0, low = 1, lows = 0, green = 0, greens = 0, n = 0,
           a = m.a;
    for (const auto& [i, j] : grid(1))
        sharp += sat((at(job.hair, ch::hairMatte, i, j) - 0.1) * 2) * (i && j ? 0 : i || j ? -1 : 4.5);
    if (at(job.hair, ch::hairMatte) < lead) lead = mix(lead, sharp, 0.8);
    for (const auto& [i, j] : grid(2, 5 * at.step)) {
        if (!i && !j) continue;
        const double matte = at(job.main, ch::alpha, i, j), key = at(job.keyed, ch::key, i, j),
                     frame = at(job.frame, screen, i, j);
        if (matte <= 0.5) low += matte, ++lows;
        if (frame < at(job.plate.colour, screen, i, j)) green += frame - at(job.main, screen, i, j), ++greens;
        n += matte > 0.05 && key <= 0.05 ? 1 : max(matte - key, 0.);
    }
    const double g = min(at(job.frame, screen) - at(job.main, screen), greens ? green / greens : 0);
    const double l = mix(m.l(), sat(m.l() * (1 + g * (1 - (n > 8.333 ? 1 : 0.12 * n)))), c.colorSaturation);
    Px out = fromHsl(m.h(), m.hslS(), l > m.l() && l > 0.95 ? max(m.l(), 0.95) : l);
    if (const double target = min(max(a, lead), 0.99); a < target) a += at.s * 0.5 * at.sm * (target - a);
    if (const double lost = at.f.spread() - out.spread(); lost > 0) {
        const double lower = a - 2 * at(job.eroded, ch::holeMean) * lost * (1 - a) * c.edgeErosion;
        a = lower < low / lows ? min(a, low / lows) : lower;
        if (less(out.l(), 0.8))
            out = fromHsl(out.h(), out.hslS(),
                          min(out.l() + lost * (1 - out.l()) * (c.edgeLightness - 0.5) * 5, 0.8));
    }
    const Px tint{at.layer(c.shadowColorBlendRed, c.shadowColorBlendRed2),
                  at.layer(c.shadowColorBlendGreen, c.shadowColorBlendGreen2),
                  at.layer(c.shadowColorBlendBlue, c.shadowColorBlendBlue2)};
    return out
        .toward(tint, sat(at.layer(c.shadowColorBlend, c.shadowColorBlend2) *
                          (at.f.spread() - out.spread() + 0.5 * (1 - a))))
        .with(a);
}

Texel restored(const KeyJob& job, int x, int y)
{
    const At at{job, x, y};
    const Px e = at.px(job.edges);
    std::vector<std::pair<double, double>> clusters; // the distances from the frame's and the plate's hue
    for (const float hue : job.hues)
        if (hue > 0) clusters.emplace_back(abs(at.f.h() - hue), abs(at.b.h() - hue));
    double b1 = 1, b2 = 1;
    for (const auto& [_, b] : clusters) b1 = min(b1, b);
    for (const auto& [_, b] : clusters) b2 = b > b1 ? min(b2, b) : b2;
    const auto isScreen = [&](size_t i) {
        return less(abs(clusters[i].second - b1), 0.015) || less(abs(clusters[i].second - b2), 0.015);
    };
    std::ranges::sort(clusters);
    const size_t j = !clusters.empty() && isScreen(0);
    if (j >= clusters.size() || isScreen(j)) return e;
    const double w = sat(2 * at.c.dynamicProtectionStrength *
                         sat((j ? 0.3 : 1) * clusters[j].second / clusters[j].first - 0.3)) *
                     min(2 * at.f.s(), 1.);
    const Px full = e.towardAll(at.f, w);
    return e.towardAll(full.with(less(e.a, full.a) && less(0.7, full.a) ? 1 : full.a),
                       at(job.dynamicRegion, ch::red));
}

Texel output(const KeyJob& job, int x, int y)
{
    const At at{job, x, y};
    const bool dynamic = at.c.enableDynamicProtection;
    const Texels& source = dynamic ? job.restored : job.edges;
    const Px e = at.px(job.edges);
    Px out = at.px(source);
    const auto window = grid(e.a < out.a ? 3 : at.c.edgeSmoothLevel);
    double hues = 0, count = 0, least = 1, most = 0, mean = 0;
    for (const auto& [i, j] : grid(dynamic ? 5 : 0, 2 * at.step)) {
        const Px p = at.px(source, i, j);
        least = min(least, p.a), most = max(most, p.a);
        if (hypot(i, j) > 3 * at.step && p.a > 0.7) hues += p.h(), ++count;
    }
    if (less(least, 0.2) && most > 0.9 && count)
        out = out.towardAll(e, sat(10 * abs(out.h() - hues / count) * at.c.dynamicProtectionEdgeInhibition));
    for (const auto& [i, j] : window) mean += at(source, ch::alpha, i, j) / double(window.size());
    if (mean < out.a || less(e.a, out.a)) out.a = mean;
    if (at.c.enableStaticProtection) out = out.towardAll(at.f, at(job.staticRegion, ch::red));
    if (at.c.alphaDebugMode) return Px{out.a, out.a, out.a};
    return out.a > 0.0001 ? out.toward(graded(at, out), out.a * out.a * at.c.brillianceIntensity) : out;
}

} // namespace vc::video::reference
