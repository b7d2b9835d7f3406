import type { FileHandle } from "node:fs/promises";
import { relative, sep } from "node:path";
import type { ExportFileIdentity } from "./exactFile.ts";
import type { ProvenSpan } from "./provenContent.ts";
import type { Boundary, PinnedFolder } from "./stagingFolder.ts";

/** One output: first whole in the staging folder, then under its name. */
export interface StagedExportFile {
  /** It changes with the target when somebody else takes the name before the file gets it. */
  fileName: string;
  readonly byteLength: number;
  targetPath: string;
  readonly stagingPath: string;
  /** With a digest only where a moved file can't be known by its number. */
  readonly stagedIdentity: ExportFileIdentity & { readonly modifiedNs: bigint };
  /** What was written: the placed file has to hold it. */
  readonly content: readonly ProvenSpan[];
  promotion:
    | { status: "staged" }
    | {
        status: "promoted";
        match: ExportFileIdentity;
        /** Proves, as long as it is open, which file we have placed. */
        owner: FileHandle | null;
      };
}

/** What a transaction is about, for its way forward and for its way back. */
export interface StagedExport {
  readonly kind: "directory" | "file";
  readonly boundary: Boundary;
  readonly staging: PinnedFolder;
  /** The folder that the user chose wasn't there. */
  readonly rootCreated: boolean;
  readonly fileIdsSurviveMove: boolean;
  readonly files: StagedExportFile[];
}

/** With the folder's own separators replaced, for people. */
export function relativeName({ boundary }: StagedExport, path: string): string {
  return relative(boundary.path, path).replaceAll(sep, "/");
}

/** Where a moved file gets another number, only its content tells it from others. */
export const afterMoveIn =
  ({ fileIdsSurviveMove }: StagedExport) =>
  (identity: ExportFileIdentity): ExportFileIdentity =>
    fileIdsSurviveMove ? identity : { ...identity, ino: null };

/** After this nobody can prove any more which files we have placed. */
export async function releaseOwners({ files }: StagedExport): Promise<void> {
  for (const { promotion } of files) {
    if (promotion.status !== "promoted" || !promotion.owner) continue;
    const { owner } = promotion;
    promotion.owner = null;
    await owner.close().catch(() => {});
  }
}
