/*
 * Keeps install records, the bootstrap facts, the catalogue snapshot and the library's own list in
 * IndexedDB. open has to finish before any other method is used, since they take the connection
 * from opened, which throws without one. A failed opening or a connection ended by the browser
 * clears both shared variables, so that open can start afresh.
 */
import { type DBSchema, type IDBPDatabase, openDB } from "idb";
import type { InstrumentCatalogSnapshot } from "./catalogSnapshot.ts";
import type { InstrumentInstallRecord } from "./installRecord.ts";

export const INSTRUMENT_INSTALL_DB_NAME = "ravo-instrument-installs";
/**
 * upgrade creates all three stores without looking at the old version. With a higher number it
 * would have to skip those that exist, as creating a store twice throws.
 */
export const INSTRUMENT_INSTALL_DB_VERSION = 1;

export interface InstallBootstrapMeta {
  readonly key: "bootstrap";
  readonly starterPackSeeded: boolean;
  readonly manifestCachedAt: number | null;
  readonly manifestVersion: string | null;
}

/** The library's list as it came, and from where. */
interface KeptManifest {
  readonly baseUrl: string;
  readonly text: string;
}

interface InstallDatabase extends DBSchema {
  installs: { key: string; value: InstrumentInstallRecord };
  meta: { key: string; value: InstallBootstrapMeta };
  /**
   * Two kinds of entry share this store, each under a fixed key. The key also tells the types
   * apart, which is why the getters check it.
   */
  manifestSnapshot: {
    key: string;
    value: { key: "current"; snapshot: InstrumentCatalogSnapshot } | ({ key: "manifest" } & KeptManifest);
  };
}

let opening: Promise<IDBPDatabase<InstallDatabase>> | null = null;
let database: IDBPDatabase<InstallDatabase> | null = null;

function openInstrumentInstallDatabase(): Promise<IDBPDatabase<InstallDatabase>> {
  if (!globalThis.indexedDB) throw new Error("IndexedDB is not available, so no instrument can be installed");
  return openDB<InstallDatabase>(INSTRUMENT_INSTALL_DB_NAME, INSTRUMENT_INSTALL_DB_VERSION, {
    upgrade(created) {
      created.createObjectStore("installs", { keyPath: "instrumentId" });
      created.createObjectStore("meta", { keyPath: "key" });
      created.createObjectStore("manifestSnapshot", { keyPath: "key" });
    },
    // The browser ended it. The next one who needs it opens it again.
    terminated: forget,
  });
}

function forget(): void {
  database = null;
  opening = null;
}

function opened(): IDBPDatabase<InstallDatabase> {
  if (!database) throw new Error("InstrumentInstallStore is not open");
  return database;
}

/** What the page remembers of its instruments from start to start. A write has ended when it is on the disk. */
export const installStore = {
  async open(): Promise<void> {
    try {
      // Callers that come at the same time share one opening.
      opening ??= openInstrumentInstallDatabase();
      database = await opening;
    } catch (error) {
      // A rejected promise kept here would make every later open fail the same way.
      forget();
      throw error;
    }
  },

  // Being async, these methods turn the throw of opened into a rejection, which writeBehind can
  // catch and log.
  getAllInstalls: async () => opened().getAll("installs"),
  getInstall: async (instrumentId: string) => opened().get("installs", instrumentId),
  async putInstall(record: InstrumentInstallRecord): Promise<void> {
    await opened().put("installs", record);
  },
  deleteInstall: async (instrumentId: string) => opened().delete("installs", instrumentId),

  getMeta: async () => opened().get("meta", "bootstrap"),
  async putMeta(meta: InstallBootstrapMeta): Promise<void> {
    await opened().put("meta", meta);
  },

  async getManifestSnapshot(): Promise<InstrumentCatalogSnapshot | undefined> {
    const kept = await opened().get("manifestSnapshot", "current");
    return kept?.key === "current" ? kept.snapshot : undefined;
  },
  async putManifestSnapshot(snapshot: InstrumentCatalogSnapshot): Promise<void> {
    // The fixed key means that a new snapshot replaces the old one.
    await opened().put("manifestSnapshot", { key: "current", snapshot });
  },

  async getManifest(): Promise<KeptManifest | undefined> {
    const kept = await opened().get("manifestSnapshot", "manifest");
    return kept?.key === "manifest" ? kept : undefined;
  },
  async putManifest(manifest: KeptManifest): Promise<void> {
    await opened().put("manifestSnapshot", { key: "manifest", ...manifest });
  },
};
