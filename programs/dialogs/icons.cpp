/*
 * Paints icons with QPainter instead of loading picture files. iconOf looks an icon up in a map,
 * and on a miss has drawIcon paint it in three sizes, scaled from one drawing of 16 by 16 units.
 * Later calls share the map, and QPixmap ties them to the GUI thread.
 */
#include "icons.h"

#include <QPainter>
#include <QPixmap>
#include <map>

namespace varnock::dialogs {

namespace {

const QColor iconInk(0x40, 0x48, 0x50);
const QColor iconTint(0xB8, 0xD0, 0xE8);

void drawSheet(QPainter& painter, const QRectF& sheet) {
    painter.setBrush(Qt::white);
    painter.drawRect(sheet);
    // For a portrait sheet, from 0.5 to 15.5, this gives six lines, at 3.5, 5.5 and so on to 13.5.
    for (qreal y = sheet.top() + 3; y < sheet.bottom() - 1; y += 2)
        painter.drawLine(QPointF(sheet.left() + 2, y), QPointF(sheet.right() - 2, y));
}

// Draws the icon on a square of 16 by 16 units.
void drawIcon(QPainter& painter, wire::Icon icon) {
    using enum wire::Icon;
    painter.setPen(QPen(iconInk, icon == portrait || icon == landscape ? 0.5 : 1));
    painter.setBrush(iconTint);
    if (icon == portrait || icon == module) drawSheet(painter, {2.5, 0.5, 11, 15});
    if (icon == landscape) drawSheet(painter, {0.5, 2.5, 15, 11});
    if (icon == field) painter.drawRect(QRectF(2.5, 5.5, 11, 5));
    if (icon == database) {
        // Goes from the bottom up, so that a disc covers part of the one below it.
        for (const qreal top : {9.5, 5.5, 1.5}) painter.drawEllipse(QRectF(2.5, top, 11, 5));
    }
    if (icon == calendar) {
        painter.setBrush(Qt::white);
        painter.drawRect(QRectF(1.5, 2.5, 13, 12));
        painter.fillRect(QRectF(2, 3, 12, 3), iconInk);
        for (const qreal top : {8, 11}) {
            for (const qreal left : {4, 7, 10}) painter.fillRect(QRectF(left, top, 2, 2), iconInk);
        }
    }
    if (icon == clock) {
        painter.setBrush(Qt::white);
        painter.drawEllipse(QRectF(1.5, 1.5, 13, 13));
        painter.drawPolyline(QPolygonF({{8, 4}, {8, 8}, {11, 10}}));
    }
    if (icon == table) {
        painter.drawRect(QRectF(1.5, 2.5, 13, 3));
        painter.setBrush(Qt::white);
        for (const qreal top : {5.5, 9.5})
            painter.drawRects({QRectF(1.5, top, 6, 4), QRectF(7.5, top, 7, 4)});
    }
}

}  // namespace

QIcon iconOf(wire::Icon icon) {
    // The comparison relies on the order of the enumerators: those after `clock` have no drawing
    // here.
    if (icon == wire::Icon::none || icon > wire::Icon::clock) return {};
    static std::map<wire::Icon, QIcon> drawn;
    // Adds a null icon on the first request, which the loop below fills through this reference.
    QIcon& made = drawn[icon];
    if (!made.isNull()) return made;
    for (const int size : {16, 32, 64}) {
        QPixmap picture(size, size);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.scale(size / 16.0, size / 16.0);
        drawIcon(painter, icon);
        painter.end();
        made.addPixmap(picture);
    }
    return made;
}

}  // namespace varnock::dialogs
