// Runs through the whole desktop session. At logout it warns that the home folder is in memory and
// will be lost, and lets the user stay.

#include <QApplication>
#include <QCommandLineParser>
#include <QDir>
#include <QMessageBox>
#include <QPushButton>
#include <QSessionManager>

namespace {

class Session {
  Q_DECLARE_TR_FUNCTIONS(Session)

 public:
  /// False when the user wants to stay. A logout that comes in two steps is asked about once.
  bool saveState(QSessionManager& manager) {
    if (manager.sessionKey() != m_key) {
      m_key = manager.sessionKey();
      m_mayEnd = !isHomeInMemory() || !manager.allowsInteraction() || confirmLogout();
    }
    return m_mayEnd;
  }

 private:
  static bool isHomeInMemory() {
    return qEnvironmentVariableIsSet("HOME") &&
           QDir(qEnvironmentVariable("HOME")).absolutePath().startsWith("/home");
  }

  static bool confirmLogout() {
    QMessageBox box(QMessageBox::Warning, tr("Warning"),
                    tr("Your home directory is stored on a RAM disk.\n\n"
                       "When you log out, anything saved in your home directory, or on the "
                       "desktop, will be lost!\n\n"
                       "Press Cancel now to stop the logout procedure if you want to save your "
                       "data to a persistent storage device.\n"));
    const QPushButton* logout = box.addButton(tr("Logout"), QMessageBox::AcceptRole);
    box.setDefaultButton(box.addButton(tr("Cancel"), QMessageBox::RejectRole));
    box.exec();
    return box.clickedButton() == logout;
  }

  QString m_key;  ///< of the logout that was asked about
  bool m_mayEnd = true;
};

}  // namespace

int main(int argc, char** argv) {
  QApplication application(argc, argv);
  QApplication::setApplicationName("logoutguard");
  QApplication::setApplicationDisplayName("Larkwave! Logout");
  QApplication::setApplicationVersion("1.0");
  QCommandLineParser options;
  options.addHelpOption();
  options.addVersionOption();
  options.process(application);
  // The desktop starts one by itself.
  if (application.isSessionRestored()) return 0;

  QApplication::setQuitOnLastWindowClosed(false);
  Session session;
  const auto save = [&](QSessionManager& manager) {
    manager.setRestartHint(QSessionManager::RestartNever);
    if (!session.saveState(manager)) manager.cancel();
  };
  QObject::connect(&application, &QApplication::commitDataRequest, save);
  QObject::connect(&application, &QApplication::saveStateRequest, save);
  return QApplication::exec();
}
