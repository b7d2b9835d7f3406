export * from "./destinationChooser.ts";
export * from "./exportErrors.ts";
export * from "./exportNames.ts";
export * from "./exportResults.ts";
export * from "./trustedExportDestination.ts";
export * from "./trustedExportTransaction.ts";
