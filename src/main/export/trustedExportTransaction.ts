import { createHash, randomUUID } from "node:crypto";
import { type BigIntStats, existsSync } from "node:fs";
import { lstat, mkdir, open, realpath, rename, rm, rmdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { whenFree } from "@corvane/sound-catalog";
import { createBlockWriter } from "./blockWriter.ts";
import { fileMatches, matchesIdentity } from "./exactFile.ts";
import {
  ExportDestinationError,
  type ExportedFile,
  ExportServiceError,
  ExportTransactionRecoveryError,
  reportTrustedExportError,
} from "./exportErrors.ts";
import { assertBatchFileName, sanitizeExportDisplayName, splitFileName } from "./exportNames.ts";
import { forgetStagingFolder, recordStagingFolder } from "./killedExports.ts";
import { placeNoReplace } from "./placeFile.ts";
import { findWrongSpan, type ProvenSpan } from "./provenContent.ts";
import { rollBackExport } from "./rollBackExport.ts";
import { afterMoveIn, releaseOwners, type StagedExport, type StagedExportFile } from "./stagedExport.ts";
import {
  isPathInside,
  isSameBoundary,
  isStillPinned,
  pinFolder,
  probeFileIdsSurviveMove,
  removeProbeLeftovers,
  unlinkOwnedStagingPath,
} from "./stagingFolder.ts";
import type { TrustedExportDestination } from "./trustedExportDestination.ts";
import { unfinishedExports } from "./unfinishedExports.ts";

const FIRST_COUNTER = 2;
const COUNTER_LIMIT = 9999;

/** What a producer writes to. */
export interface ExportByteWriter {
  readonly byteLength: number;
  /** Has taken every byte when it ends. */
  write(chunk: Uint8Array): Promise<void>;
  /**
   * Goes on so many bytes further, and answers the file's descriptor: the producer writes them itself, in any order,
   * before it ends. Missing where the file is known by its content, which has to come from front to back. What is to be
   * proved of the room is given beforehand.
   */
  leaveRoom?(byteLength: number, content: readonly ProvenSpan[]): Promise<number>;
}

type ExportProducer = (writer: ExportByteWriter) => Promise<unknown>;

type TransactionState = "open" | "committing" | "committed" | "rolled_back" | "recovery_required";

/**
 * Writes the files of one export to where the user wants them. They come all or not at all, and what is there already is
 * never damaged: the files are made in a hidden folder beside, and get their names when all are whole.
 */
export class TrustedExportTransaction {
  readonly #destination: TrustedExportDestination;
  readonly #work: StagedExport;
  /** What was wanted for each name, which is in lower case, since many systems don't tell the cases apart. */
  readonly #reservedNames = new Map<string, string>();
  #state: TransactionState = "open";

  private constructor(destination: TrustedExportDestination, work: StagedExport) {
    this.#destination = destination;
    this.#work = work;
    unfinishedExports.add(work);
  }

  static async create(destination: TrustedExportDestination): Promise<TrustedExportTransaction> {
    return new TrustedExportTransaction(destination, await openStaging(destination));
  }

  /** A name that nothing has, with a number where the wanted one is taken. */
  allocateUniqueFileName(wanted: string): string {
    this.#assertOpen();
    return this.#reserveFreeName(sanitizeExportDisplayName(assertBatchFileName(wanted), "export"));
  }

  #reserveFreeName(wanted: string): string {
    const { base, extension } = splitFileName(wanted);
    const isTaken = (name: string) =>
      this.#reservedNames.has(name.toLowerCase()) || existsSync(this.#destination.resolveConfinedPath(name));

    let name = base + extension;
    for (let counter = FIRST_COUNTER; isTaken(name); counter++) {
      if (counter === COUNTER_LIMIT) {
        throw new ExportDestinationError("No collision-free export file name is available.", "write_failed");
      }
      name = `${base} (${counter})${extension}`;
    }
    this.#reservedNames.set(name.toLowerCase(), wanted);
    return name;
  }

  stageBytes(fileName: string, bytes: Uint8Array): Promise<ExportedFile> {
    return this.stageFile(fileName, (writer) => writer.write(bytes));
  }

  /** A chosen file keeps its own name, whatever the given one. */
  async stageFile(wantedName: string, produce: ExportProducer): Promise<ExportedFile> {
    this.#assertOpen();
    await this.#assertBoundaryIdentity();
    const { kind, staging, files } = this.#work;
    if (kind === "file" && files.length > 0) {
      throw new ExportDestinationError("A file destination accepts one transaction output.", "write_failed");
    }
    const chosen = this.#destination.getAbsolutePathForTransaction();
    const fileName = kind === "file" ? basename(chosen) : assertBatchFileName(wantedName);
    const targetPath = kind === "file" ? chosen : this.#destination.resolveConfinedPath(fileName);
    const stagingPath = join(staging.path, `stage-${files.length}`);
    try {
      const { content, ...stagedIdentity } = await writeStagedFile(stagingPath, produce, this.#work.fileIdsSurviveMove);
      const { byteLength } = stagedIdentity;
      files.push({
        fileName,
        byteLength,
        targetPath,
        stagingPath,
        stagedIdentity,
        content,
        promotion: { status: "staged" },
      });
      return { fileName, byteLength };
    } catch (error) {
      await unlinkOwnedStagingPath(staging.path, stagingPath);
      if (error instanceof ExportDestinationError || error instanceof ExportServiceError) throw error;
      throw new ExportDestinationError("The export could not be staged.", "write_failed", error);
    }
  }

  async commit(): Promise<ExportedFile[]> {
    this.#assertOpen();
    this.#state = "committing";
    const { files } = this.#work;
    try {
      await this.#assertBoundaryIdentity();
      for (const file of files) await this.#promote(file);
    } catch (error) {
      await this.#rollBack(error);
      if (error instanceof ExportDestinationError || error instanceof ExportServiceError) throw error;
      throw new ExportDestinationError("The export could not be promoted.", "write_failed", error);
    }
    unfinishedExports.delete(this.#work);
    await releaseOwners(this.#work);
    this.#state = "committed";
    await removeStaging(this.#work.staging.path);
    forgetStagingFolder(this.#work.staging.path);
    return files.map(({ fileName, byteLength }) => ({ fileName, byteLength }));
  }

  async rollback(): Promise<void> {
    if (this.#state !== "committed" && this.#state !== "rolled_back") await this.#rollBack();
  }

  async #rollBack(cause?: unknown) {
    const { complete, remainingFiles, ...recovery } = await rollBackExport(this.#work);
    unfinishedExports.delete(this.#work);
    // On a drive that was pulled out, the folder only seems to be gone.
    if (complete) forgetStagingFolder(this.#work.staging.path);
    this.#state = complete ? "rolled_back" : "recovery_required";
    if (!complete) throw new ExportTransactionRecoveryError(remainingFiles, { ...recovery, cause });
  }

  async #promote(file: StagedExportFile) {
    const { stagingPath, stagedIdentity } = file;
    if (!(await isStillAsWritten(stagingPath, stagedIdentity))) throw new Error("The staged export target is unsafe.");
    if (this.#work.kind === "file" && existsSync(file.targetPath)) return this.#replace(file);
    while (!(await this.#place(file))) this.#takeNextName(file);
    await assertContent(file.targetPath, file);
    await whenFree(() => rm(stagingPath, { force: true }));
  }

  /** In one step: whatever ends the studio, the user's file stands there until the new one does. */
  async #replace(file: StagedExportFile) {
    const { stagingPath, targetPath } = file;
    const status = await lstat(targetPath);
    if (!status.isFile()) throw new ExportDestinationError("The selected export target is unsafe.");
    await assertContent(stagingPath, file);
    await whenFree(() => rename(stagingPath, targetPath));
  }

  /** Answers false when somebody else, such as another export, has taken the name since it was found free. */
  async #place(file: StagedExportFile): Promise<boolean> {
    try {
      await placeNoReplace({
        from: file.stagingPath,
        source: file.stagedIdentity,
        to: file.targetPath,
        afterMove: afterMoveIn(this.#work),
        claim: (placed) => {
          file.promotion = { status: "promoted", ...placed };
        },
        message: "The promoted export target is unsafe.",
      });
      return true;
    } catch (error) {
      const isTaken = (error as NodeJS.ErrnoException).code === "EEXIST" && file.promotion.status === "staged";
      if (isTaken && this.#work.kind === "directory") return false;
      throw error;
    }
  }

  #takeNextName(file: StagedExportFile) {
    const taken = file.fileName.toLowerCase();
    const wanted = this.#reservedNames.get(taken) ?? file.fileName;
    this.#reservedNames.set(taken, wanted);
    file.fileName = this.#reserveFreeName(wanted);
    file.targetPath = this.#destination.resolveConfinedPath(file.fileName);
  }

  #assertOpen() {
    if (this.#state === "open") return;
    throw new ExportDestinationError("The export transaction is no longer writable.", "write_failed");
  }

  async #assertBoundaryIdentity() {
    if (!(await isSameBoundary(this.#work.boundary))) {
      throw new ExportDestinationError("The selected export destination changed during export.");
    }
    if (!(await isStillPinned(this.#work.staging))) {
      throw new ExportDestinationError("The export transaction staging area changed during export.");
    }
  }
}

async function openStaging(destination: TrustedExportDestination): Promise<StagedExport> {
  const { kind } = destination;
  const chosen = destination.getAbsolutePathForTransaction();
  const root = kind === "directory" ? chosen : dirname(chosen);
  const stagingPath = join(root, `.ravo-export-transaction-${randomUUID()}`);
  const made: string[] = [];
  const make = async (path: string, mode?: number) => {
    await mkdir(path, { mode });
    made.unshift(path);
  };
  try {
    if (kind === "file") await assertNameFits(chosen);
    const rootCreated = kind === "directory" && !existsSync(root);
    if (rootCreated) await make(root);
    const pinned = await pinFolder(root, "The selected export destination is unsafe.");
    if (!isPathInside(root, stagingPath)) {
      throw new ExportDestinationError("The export transaction escaped its destination.", "traversal");
    }
    recordStagingFolder(stagingPath);
    await make(stagingPath, 0o700);
    const staging = await pinFolder(stagingPath, "The export transaction staging area is unsafe.");
    const boundary = { ...pinned, realPath: await realpath(root) };
    const fileIdsSurviveMove = await probeFileIdsSurviveMove(stagingPath);
    return { kind, boundary, staging, rootCreated, fileIdsSurviveMove, files: [] };
  } catch (error) {
    for (const path of made) await rmdir(path).catch(() => {});
    forgetStagingFolder(stagingPath);
    if (error instanceof ExportDestinationError) throw error;
    throw new ExportDestinationError("The export transaction could not be created.", "write_failed", error);
  }
}

/** The file gets its name last, which may be after minutes of rendering. */
async function assertNameFits(path: string): Promise<void> {
  await lstat(path).catch((error) => {
    if (error.code === "ENAMETOOLONG") throw error;
  });
}

/** The file is read back only once, when it has its name. */
async function writeStagedFile(
  path: string,
  produce: ExportProducer,
  isKnownByNumber: boolean,
): Promise<StagedExportFile["stagedIdentity"] & Pick<StagedExportFile, "content">> {
  const failure = "Staged export file failed verification";
  const file = await open(path, "wx", 0o600);
  const writer = createBlockWriter(file);
  const content: ProvenSpan[] = [];
  let hash = createHash("sha256");
  let start = 0;
  let byteLength = 0;
  let written: BigIntStats;
  const endSpan = () => {
    if (byteLength > start) content.push({ start, byteLength: byteLength - start, sha256: hash.digest("hex") });
  };
  try {
    await produce({
      get byteLength() {
        return byteLength;
      },
      async write(chunk) {
        if (!(chunk instanceof Uint8Array)) throw new Error("Export producer returned a non-byte chunk");
        hash.update(chunk);
        byteLength += chunk.length;
        await writer.write(chunk);
      },
      leaveRoom: isKnownByNumber
        ? async (room, expected) => {
            await writer.leaveRoom(room);
            endSpan();
            content.push(...expected);
            byteLength += room;
            start = byteLength;
            hash = createHash("sha256");
            return file.fd;
          }
        : undefined,
    });
    await writer.end();
    await file.sync();
    // A network drive may give the file another time a second after it was closed, but leaves one that it was told.
    const seconds = Math.floor(Date.now() / 1000);
    await file.utimes(seconds, seconds).catch(() => {});
    written = await file.stat({ bigint: true });
  } finally {
    await file.close().catch(() => {});
  }
  endSpan();
  const sha256 = isKnownByNumber ? null : (content[0]?.sha256 ?? hash.digest("hex"));
  const identity = { dev: written.dev, ino: written.ino, byteLength, sha256 };
  // Some systems set the time only when the file is closed.
  const closed = await lstat(path, { bigint: true });
  if (!matchesIdentity(written, identity) || !matchesIdentity(closed, identity)) throw new Error(failure);
  return { ...identity, modifiedNs: closed.mtimeNs, content };
}

/** Where the file is known by its content, that has been read already. */
async function assertContent(path: string, { stagedIdentity, content }: StagedExportFile): Promise<void> {
  const wrong = stagedIdentity.sha256 === null ? await findWrongSpan(path, content) : undefined;
  if (wrong) throw wrong.fault?.() ?? new Error("The promoted export isn't what was written.");
}

async function isStillAsWritten(path: string, identity: StagedExportFile["stagedIdentity"]): Promise<boolean> {
  if (identity.sha256 !== null) return fileMatches(path, { ...identity, ino: null });
  const status = await lstat(path, { bigint: true });
  return matchesIdentity(status, identity) && status.mtimeNs === identity.modifiedNs;
}

/** What can't be removed stays, hidden and empty: the export itself has succeeded. */
async function removeStaging(path: string): Promise<void> {
  await removeProbeLeftovers(path);
  for (const context of ["transaction-staging-cleanup", "transaction-staging-cleanup-retry"]) {
    try {
      return await rmdir(path);
    } catch (error) {
      reportTrustedExportError(context, error);
    }
  }
}
