import { pageLogger } from "../log/pageLogger.ts";
import { forgetText, keepText, listKeptTexts } from "./keptTexts.ts";

interface KeptRecordKind<Kept> {
  /** Begins the keys of all of this kind. */
  readonly prefix: string;
  readonly schema: { parse(value: unknown): Kept };
  /** For the log. */
  readonly name: string;
}

/**
 * What is being made for a project and isn't in it yet, for a page that comes after a crash. Who makes it goes on, whether it
 * can be kept or not.
 */
export function createKeptRecords<Kept extends { readonly projectId: string }>(kind: KeptRecordKind<Kept>) {
  const { prefix, schema, name } = kind;
  const warn = (what: string, error: unknown) => pageLogger.warn(`[keptRecords] ${name}: ${what}`, error);
  const read = (text: string): readonly Kept[] => {
    try {
      return [schema.parse(JSON.parse(text))];
    } catch (error) {
      warn("one is damaged", error);
      return [];
    }
  };
  return {
    keep(id: string, record: object): void {
      try {
        keepText(prefix + id, JSON.stringify(record));
      } catch (error) {
        warn("it can't be kept for the case of a crash", error);
      }
    },
    forget(id: string): void {
      try {
        forgetText(prefix + id);
      } catch (error) {
        warn("one that has been saved can't be forgotten", error);
      }
    },
    list(projectId: string): readonly Kept[] {
      try {
        return listKeptTexts(prefix)
          .flatMap(read)
          .filter((record) => record.projectId === projectId);
      } catch (error) {
        warn("what was kept can't be read", error);
        return [];
      }
    },
  };
}
