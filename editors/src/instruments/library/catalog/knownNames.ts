import { readStoredRecord, readStoredText, storeText } from "../../storedAnswers.ts";

const STORAGE_KEY = "ravo:instrument-names";

/** By instrument id, as the catalogue had them last: at a start, names are shown before that has been read. */
let names: Readonly<Record<string, unknown>> | undefined;

export function knownInstrumentName(instrumentId: string): string | undefined {
  names ??= readStoredRecord(STORAGE_KEY);
  const name = Object.hasOwn(names, instrumentId) ? names[instrumentId] : undefined;
  return typeof name === "string" ? name : undefined;
}

export function keepInstrumentNames(
  instruments: readonly { readonly id: string; readonly displayName: string }[],
): void {
  names = Object.fromEntries(instruments.map(({ id, displayName }) => [id, displayName]));
  const text = JSON.stringify(names);
  if (text !== readStoredText(STORAGE_KEY)) storeText(STORAGE_KEY, text);
}
