export {
  assertTrustedRendererSender,
  comeForward,
  createMainWindow,
  installStudioMenu,
  prepareShutdown,
  registrationsFor,
  type Studio,
  showPageLink,
  startCrashReports,
  startRuntimeDiagnostics,
  startStudio,
} from "./shell/index.ts";
