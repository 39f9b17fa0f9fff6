// For GNOME's window manager, which can miss what is painted.
#pragma once

class QRegion;
class QWidget;

// Called when a widget is being painted, whoever paints it.
void ShowAgainAtRest(const QWidget& painted, const QRegion& area);
