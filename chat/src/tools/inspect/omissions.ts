import type { ToolWarning } from "../results/toolResultEnvelope.ts";

/** A part of the answer that couldn't be given. */
export interface Omission {
  /** Its dotted path in the result. */
  readonly field: string;
  readonly reason: string;
}

/** Collects what an answer lacks: each thing once as an omission, once as a warning. */
export function collectOmissions(known: readonly ToolWarning[] = []) {
  const omissions: Omission[] = [];
  const warnings = [...known];
  return {
    warnings,
    omit(field: string, code: string, reason: string, message = reason): void {
      omissions.push({ field, reason });
      if (!warnings.some((warning) => warning.code === code && warning.message === message))
        warnings.push({ code, message });
    },
    /** Nothing when there are none. */
    fields: () => omissions.length > 0 && { omissions },
  };
}
