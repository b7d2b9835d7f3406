export type { DesktopCrashReportOptions } from "./desktopCrashReportClient.ts";
export {
  bindDesktopObservabilityInstallationId,
  bootstrapDesktopObservability,
  reportDiagnosticToCrashReports,
  reportShutdownStepTimeout,
  reportStartDuration,
  setDesktopObservabilityUpdateChannel,
} from "./desktopObservability.ts";
export {
  type DevelopmentDiagnosticConfig,
  disablePackagedDiagnosticEnvironment,
  resolveDevelopmentDiagnosticConfig,
} from "./developmentDiagnostics.ts";
export { registerDiagnosticBridge } from "./diagnosticBridge.ts";
export { consumeDriverProducerHandoff } from "./driverProducerHandoff.ts";
export { attachStudioWindowDiagnostics, emitStudioDiagnostic, initStudioDiagnostics } from "./studioDiagnostics.ts";
