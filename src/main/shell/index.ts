export { comeForward, showPageLink } from "./comeForward.ts";
export { createMainWindow } from "./mainWindow.ts";
export { registrationsFor } from "./registrations.ts";
export { startCrashReports, startRuntimeDiagnostics } from "./runtimeDiagnostics.ts";
export { prepareShutdown } from "./shutdown.ts";
export { startStudio } from "./startStudio.ts";
export type { Studio } from "./studio.ts";
export { installStudioMenu } from "./studioMenu.ts";
export { assertTrustedRendererSender } from "./trustedSender.ts";
