export { emitDiagnostic, PAGE_SERVICE, reportRuntimeException } from "./emitDiagnostic.ts";
