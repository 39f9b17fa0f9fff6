// Draws Qt's widgets flat, in the colours of look.h. Sizes and behaviour are those of Qt's Fusion style.
#pragma once

#include <QProxyStyle>

class LookStyle : public QProxyStyle {
public:
    LookStyle();
    // Gives the application this style and its palette.
    static void Install();

    QPalette standardPalette() const override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override;
    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                            const QWidget* widget) const override;
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override;
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* data) const override;
};

// An angle that points down, turned clockwise by `degrees`.
void DrawChevron(QPainter& painter, QPointF centre, double degrees, const QColor& colour, double size = 3);
void DrawTick(QPainter& painter, QPointF centre, const QColor& colour);
