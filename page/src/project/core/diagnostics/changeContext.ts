import { type DiagnosticContext, safeParseDiagnosticIdentifier } from "@corvane/diagnostics";
import { correlationRegistry } from "./correlationRegistry.ts";

/** Whose change it is: which project's, and in which of the agent's doings. */
export function changeContext(projectId: string | undefined, clientOpId: string): DiagnosticContext {
  return { ...correlationRegistry.getByClientOpId(clientOpId), ...identifiersOf({ projectId, clientOpId }) };
}

/** An id that no event may hold is left out: one of them would cost the whole event. */
export function identifiersOf(ids: DiagnosticContext): DiagnosticContext {
  return Object.fromEntries(Object.entries(ids).filter(([, id]) => safeParseDiagnosticIdentifier(id) !== undefined));
}
