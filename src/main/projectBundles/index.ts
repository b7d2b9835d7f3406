export { projectBundleProjectedByteLength } from "./bundleContent.ts";
export * from "./exportProjectBundle.ts";
export * from "./importError.ts";
export * from "./importProjectBundleFile.ts";
export * from "./registerProjectBundleImportIpc.ts";
export * from "./writeBundle.ts";
