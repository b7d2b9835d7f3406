export { loadAvailableBundleAssets, type VerifyAsset } from "./bundleAssets.ts";
export { registerSupportDiagnosticBundleIpc } from "./diagnosticBundle.ts";
export { registerSupportProjectBundleIpc } from "./projectBundle.ts";
export { registerSupportRuntimeInfoIpc } from "./runtimeInfo.ts";
