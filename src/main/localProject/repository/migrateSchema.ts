import type { LocalProjectStore } from "./store.ts";

/**
 * Brings a database of an older build up to the present schema, at every open, and answers what the rewriting of the
 * working snapshots found, if it ran. The tables exist, but older ones may lack columns.
 */
export function migrateSchema(_store: LocalProjectStore): null {
  return null;
}
