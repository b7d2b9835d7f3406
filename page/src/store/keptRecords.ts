import { pageLogger } from "../log/pageLogger.ts";
import { forgetText, keepText, readKeptTexts } from "./keptTexts.ts";

interface KeptRecordKind<Kept> {
  /** Begins the keys of all of this kind. */
  readonly prefix: string;
  readonly schema: { parse(value: unknown): Kept };
  /** For the log. */
  readonly name: string;
}

/** What is being made for a project and isn't in it yet, for a page that comes after a crash. */
export function createKeptRecords<Kept extends { readonly projectId: string }>(kind: KeptRecordKind<Kept>) {
  const { prefix, schema, name } = kind;
  /** What the browser has no room for. It is there as long as the page. */
  const inPage = new Map<string, string>();
  const warn = (what: string, error: unknown) => pageLogger.warn(`[keptRecords] ${name}: ${what}`, error);
  const read = (text: string): readonly Kept[] => {
    try {
      return [schema.parse(JSON.parse(text))];
    } catch (error) {
      warn("one is damaged", error);
      return [];
    }
  };
  const readStored = (): ReadonlyMap<string, string> => {
    try {
      return readKeptTexts(prefix);
    } catch (error) {
      warn("what was kept can't be read", error);
      return new Map();
    }
  };
  return {
    keep(id: string, record: object): void {
      const text = JSON.stringify(record);
      try {
        keepText(prefix + id, text);
        inPage.delete(prefix + id);
      } catch (error) {
        warn("it can't be kept for the case of a crash", error);
        inPage.set(prefix + id, text);
      }
    },
    /** Whether what is kept of it is there also after the studio has ended. */
    outlastsPage: (id: string): boolean => !inPage.has(prefix + id),
    forget(id: string): void {
      inPage.delete(prefix + id);
      try {
        forgetText(prefix + id);
      } catch (error) {
        warn("one that has been saved can't be forgotten", error);
      }
    },
    list: (projectId: string): readonly Kept[] =>
      [...new Map([...readStored(), ...inPage]).values()]
        .flatMap(read)
        .filter((record) => record.projectId === projectId),
  };
}
