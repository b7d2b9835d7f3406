export { projectBundleProjectedByteLength } from "./bundleContent.ts";
export { exportProjectBundle, exportProjectBundleWithChooser } from "./exportProjectBundle.ts";
export { projectBundleImportFailure } from "./importError.ts";
export { importProjectBundleFile } from "./importProjectBundleFile.ts";
export { registerProjectBundleImportIpc } from "./registerProjectBundleImportIpc.ts";
export { buildProjectBundleBytes } from "./writeBundle.ts";
