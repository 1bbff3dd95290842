/*
 * Joins three tabs of effects with the fields for the chosen one's parameters. A change of tab or
 * entry leads to operator_change_event(), which makes a fresh operator from the entry's prototype
 * and hands it to the configuration; edited parameters only pass on signals. The configuration
 * works on a bare pointer to the operator, so the two must be exchanged and destroyed in the right
 * order.
 */
#include "qzchainoperatorinput.h"

#include <QEvent>
#include <QTabBar>
#include <QTabWidget>
#include <QVBoxLayout>

#include "qzobjectmap.h"
#include "qzoperatorconfiguration.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-preset-map.h"

QZChainOperatorInput::QZChainOperatorInput(QWidget* parent, const char* name)
    : QZInput(parent, name) {
  map_tabs_ = new QTabWidget(this);
  map_tabs_->setObjectName("maptab");
  const auto add_page = [this](VMR_OBJECT_MAP& map, const char* title, const char* page_name) {
    auto* page = new QZObjectMap(&map, map_tabs_, page_name);
    map_tabs_->addTab(page, title);
    connect(page, &QZObjectMap::changed, this, &QZChainOperatorInput::operator_change_event);
  };
  add_page(VMR_OBJECT_FACTORY::chain_operator_map(), "&Chain operators", "chainops");
  add_page(VMR_OBJECT_FACTORY::preset_map(), "&Effect presets", "presets");
  add_page(VMR_OBJECT_FACTORY::ladspa_plugin_map(), "&Ladspa plugins", "ladspaplugins");

  configuration_ = new QZOperatorConfiguration(&placeholder_, this, "qzopconf");
  connect(configuration_, &QZOperatorConfiguration::parameters_changed, this,
          &QZChainOperatorInput::parameter_change_event);
  // Connected after the pages are added, since the first addTab() already changes the current tab,
  // and the slot needs configuration_.
  connect(map_tabs_, &QTabWidget::currentChanged, this, [this] {
    map_tabs_->currentWidget()->setFocus();
    operator_change_event();
  });
  // The arrow keys choose an effect, from the start.
  map_tabs_->tabBar()->setFocusPolicy(Qt::NoFocus);
  map_tabs_->tabBar()->installEventFilter(this);
  map_tabs_->currentWidget()->setFocus();

  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->addWidget(map_tabs_, 2);
  layout->addWidget(configuration_, 1);
}

QZChainOperatorInput::~QZChainOperatorInput() {
  // It shows the operator, and fields that lose the focus while they are deleted tell of it.
  delete configuration_;
}

std::unique_ptr<CHAIN_OPERATOR> QZChainOperatorInput::new_choice() const {
  const auto* page = static_cast<const QZObjectMap*>(map_tabs_->currentWidget());
  // Null when the page has no object or it isn't a chain operator; the placeholder then takes its
  // place.
  const auto* prototype = dynamic_cast<const CHAIN_OPERATOR*>(page->object());
  return std::unique_ptr<CHAIN_OPERATOR>(prototype ? prototype->new_instance() : nullptr);
}

bool QZChainOperatorInput::eventFilter(QObject* /*tab_bar*/, QEvent* event) {
  // Also when the tab is the current one already.
  if (event->type() == QEvent::Shortcut || event->type() == QEvent::MouseButtonRelease)
    map_tabs_->currentWidget()->setFocus();
  // The tab bar still has to handle the event itself.
  return false;
}

void QZChainOperatorInput::update_results() { configuration_->update_results(); }

void QZChainOperatorInput::parameter_change_event() {
  Q_EMIT changed();
  Q_EMIT parameters_changed();
}

void QZChainOperatorInput::operator_change_event() {
  // The old operator lives until the end of this function, because the configuration points to it
  // until change_operator() has returned.
  const std::unique_ptr<CHAIN_OPERATOR> previous = std::exchange(chosen_, new_choice());
  configuration_->change_operator(chosen_ ? chosen_.get() : &placeholder_);
  update_results();
  Q_EMIT changed();
  Q_EMIT operator_changed();
}
