import { textLike } from "./schema.ts";

/** Fits every id of the system, "<uuid>:recreate" among them, and no sentence, path or address. */
export const diagnosticIdentifier = textLike(
  /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/,
  "Expected an identifier of letters, digits and . _ : - with at most 128 characters",
);

export function safeParseDiagnosticIdentifier(value: unknown): string | undefined {
  const result = diagnosticIdentifier.safeParse(value);
  return result.success ? result.data : undefined;
}
