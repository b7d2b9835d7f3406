export * from "./emitDiagnostic.ts";
