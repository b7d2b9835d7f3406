/*
 * Turns an absolute path into an object that stands for permission to write there, and runs
 * exports against it. Adoption checks the path and is the only way to an instance, since the
 * constructor is private. The path stays in a private field: summaries show names only, while
 * transactions get the full path through a method. An export stages its files in a callback, and
 * then the transaction commits or is rolled back.
 */
import { existsSync, lstatSync } from "node:fs";
import { basename, dirname, isAbsolute, resolve, sep } from "node:path";
import {
  ExportDestinationError,
  type ExportedFile,
  ExportTransactionRecoveryError,
  reportTrustedExportError,
} from "./exportErrors.ts";
import { assertNoNul, assertRelativeExportName, sanitizeExportDisplayName } from "./exportNames.ts";
import type { ExportDestinationSummary } from "./exportResults.ts";
import { TrustedExportTransaction } from "./trustedExportTransaction.ts";

/** A folder or a file that the user has picked. There is no other way to where an export may write. */
export class TrustedExportDestination {
  readonly #path: string;
  readonly kind: "directory" | "file";
  readonly displayName: string;

  private constructor(path: string, kind: "directory" | "file") {
    this.#path = path;
    this.kind = kind;
    const name = basename(path);
    // The pattern also matches a name without dots, as an empty string, so there is always a first
    // entry. A name like ".takes" keeps its dot in front of whatever sanitizing returns.
    const chosenDots = /^\.*/.exec(name)![0];
    this.displayName = chosenDots + sanitizeExportDisplayName(name, kind === "directory" ? "Export" : "export.bin");
  }

  static adoptUserSelectedPath(selected: string, kind: "directory" | "file"): TrustedExportDestination {
    assertNoNul(selected);
    if (!isAbsolute(selected)) {
      throw new ExportDestinationError("The export destination must be an absolute user-selected path.");
    }
    const path = resolve(selected);
    try {
      // A path where nothing exists yet is accepted for both kinds. What exists is judged by
      // lstat, which doesn't follow links, so a link to a folder is refused as well.
      if (kind === "file") assertRegularFileOrMissing(path);
      else if (existsSync(path) && !lstatSync(path).isDirectory()) {
        throw new ExportDestinationError("The selected export directory is unsafe.");
      }
    } catch (error) {
      if (error instanceof ExportDestinationError) throw error;
      reportTrustedExportError("destination-adoption", error);
      const message = "The selected export destination could not be inspected.";
      throw new ExportDestinationError(message, "invalid_path", error);
    }
    return new TrustedExportDestination(path, kind);
  }

  /** A record that only looks like one doesn't count. */
  static isTrusted(value: unknown): value is TrustedExportDestination {
    // The private field exists only on instances that this class has built, so a copy with the
    // same properties fails. The tests before it are needed because "in" throws on anything that
    // isn't an object.
    return typeof value === "object" && value !== null && #path in value;
  }

  /** All that others may know of it. */
  toSummary(): ExportDestinationSummary {
    const { kind, displayName } = this;
    // Only the last name of the parent: "/music/Song.wav" gives "music". For a folder the value is
    // false, and the field is left out.
    const folderName = kind === "file" && basename(dirname(this.#path));
    return { kind, displayName, ...(folderName && { folderName }) };
  }

  getAbsolutePathForTransaction(): string {
    return this.#path;
  }

  resolveConfinedPath(name: string): string {
    if (this.kind === "file") {
      throw new ExportDestinationError("Child export paths require a directory destination.");
    }
    const path = resolve(this.#path, assertRelativeExportName(name));
    // The separator at the end keeps "/music-old/a" from counting as inside "/music". A root such
    // as "/" already ends with one, and a second would match nothing.
    const root = this.#path.endsWith(sep) ? this.#path : this.#path + sep;
    if (path === this.#path || path.startsWith(root)) return path;
    throw new ExportDestinationError("The export path escaped the selected destination.", "traversal");
  }

  beginTransaction(): Promise<TrustedExportTransaction> {
    return TrustedExportTransaction.create(this);
  }

  /** Fails as a transaction does that can't even begin. */
  async assertWritable(): Promise<void> {
    // Tries it for real: a transaction is begun and taken back without staging anything.
    const transaction = await this.beginTransaction();
    await transaction.rollback();
  }

  /** Either all that the step stages arrives, or nothing does. */
  async runTransaction(stage: (transaction: TrustedExportTransaction) => Promise<unknown>): Promise<ExportedFile[]> {
    // Outside the try, because without a transaction there is nothing to roll back here.
    const transaction = await this.beginTransaction();
    try {
      await stage(transaction);
      return await transaction.commit();
    } catch (error) {
      // A recovery error says that something couldn't be undone, so no further rollback is tried.
      // After any other error the rollback runs first, and then the caller gets the original
      // error.
      if (!(error instanceof ExportTransactionRecoveryError)) await transaction.rollback();
      throw error;
    }
  }
}

export function assertRegularFileOrMissing(path: string): void {
  if (existsSync(path) && !lstatSync(path).isFile()) {
    throw new ExportDestinationError("The selected export target is unsafe.");
  }
}
