#include "frameworklib/ui/monitors/edit_box.h"

#include <QKeyEvent>
#include <QRegularExpressionValidator>
#include <memory>
#include <utility>

void TWFdrvMonitorEditBox::Open(QWidget& window, const TWFrect& place, const TWFfont& font, Taker take) {
  for (QObject* child : window.children()) {
    if (auto* const before = dynamic_cast<TWFdrvMonitorEditBox*>(child)) before->Dismiss();
  }
  // Qt destroys the box after Dismiss, or together with the window.
  auto* const box = std::make_unique<TWFdrvMonitorEditBox>(window, std::move(take)).release();
  box->setFont(*font);
  box->setGeometry(place.left, place.top, place.right - place.left, place.bottom - place.top);
  box->show();
  // Keys go to the active window, and there to the widget that has the focus.
  window.activateWindow();
  box->setFocus();
}

TWFdrvMonitorEditBox::TWFdrvMonitorEditBox(QWidget& window, Taker take)
    : QLineEdit(&window), take_(std::move(take)) {
  setFrame(false);
  setAlignment(Qt::AlignRight);
  setContextMenuPolicy(Qt::NoContextMenu);
  // The longest number of 64 bits has 20 digits. Qt destroys the validator together with the box.
  setValidator(
      std::make_unique<QRegularExpressionValidator>(QRegularExpression("-?[0-9]{0,20}"), this).release());
}

void TWFdrvMonitorEditBox::keyPressEvent(QKeyEvent* event) {
  switch (event->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
      // A text without a minus is read as an unsigned number, because it may be too large for a signed one.
      // `take_` gets its 64 bits unchanged.
      take_(text().startsWith('-') ? text().toLongLong() : static_cast<std::int64_t>(text().toULongLong()));
      return Dismiss();
    case Qt::Key_Escape:
      return Dismiss();
    default:
      return QLineEdit::keyPressEvent(event);
  }
}

void TWFdrvMonitorEditBox::Dismiss() {
  hide();
  deleteLater();
}
