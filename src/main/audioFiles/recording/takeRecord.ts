import { existsSync, readdirSync, readFileSync } from "node:fs";
import { readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { AudioImportResult, InputCaptureStopPayload, TakeDestination, TakeStart } from "@corvane/agent";
import { isFiniteNumber, isNonEmptyText, isRecord, whenFree } from "@corvane/sound-catalog";

/**
 * What is known of a take from its start until it has its clip. It lies beside the take's sound, so that neither a page that
 * goes nor a program that ends takes the recording with it.
 */
export interface TakeRecord extends TakeDestination {
  version: 1;
  /** Also the request key of the take's clip. */
  id: string;
  startedAt: number;
  transportStartSeconds: number;
  /** Once the song plays. */
  takeStart?: TakeStart;
  /** What the audio host calls the file while it records. */
  growingFile?: string;
  /** Once the take has been stopped. */
  capture?: InputCaptureStopPayload;
  /** Once its sound is in the project. */
  importResult?: AudioImportResult;
}

const TAKE_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
const GROWING_FILE = /^take-[0-9a-f-]{36}\.wav$/;

export const isGrowingFileName = (name: string): boolean => GROWING_FILE.test(name);

export const takeRecordPath = (root: string, takeId: string): string => join(root, `${takeId}.json`);

/** The name under which a take is kept that couldn't be brought into its project. */
export const keptTakePath = (root: string, takeId: string): string => join(root, `recovered-${takeId}.wav`);

export async function writeTakeRecord(root: string, record: TakeRecord): Promise<void> {
  const path = takeRecordPath(root, record.id);
  const unfinished = `${path}.tmp`;
  try {
    await writeFile(unfinished, JSON.stringify(record), { flush: true });
    await whenFree(() => rename(unfinished, path));
  } catch (error) {
    // A full disk takes an empty file still.
    await rm(unfinished, { force: true }).catch(() => {});
    throw error;
  }
}

export async function readTakeRecord(root: string, takeId: string): Promise<TakeRecord | null> {
  if (!TAKE_ID.test(takeId)) return null;
  try {
    return parseTakeRecord(await readFile(takeRecordPath(root, takeId), "utf8"), takeId);
  } catch {
    return null;
  }
}

function parseTakeRecord(text: string, takeId: string): TakeRecord | null {
  const record: unknown = JSON.parse(text);
  return isTakeRecord(record) && record.id === takeId ? record : null;
}

/** The oldest first. */
export async function listTakeRecords(root: string): Promise<TakeRecord[]> {
  const records = await Promise.all(takeIdsIn(await readdir(root)).map((id) => readTakeRecord(root, id)));
  return records.filter((record) => record !== null).sort((a, b) => a.startedAt - b.startedAt);
}

/** The project's sounds that may have no clip yet. In one step, as the store asks for them in the middle of its own. */
export function listAssetIdsOfTakes(root: string, projectId: string): string[] {
  return takeIdsIn(readdirSync(root)).flatMap((id) => {
    try {
      const record = parseTakeRecord(readFileSync(takeRecordPath(root, id), "utf8"), id);
      return record?.projectId === projectId && record.importResult ? [record.importResult.assetId] : [];
    } catch {
      return [];
    }
  });
}

const takeIdsIn = (names: readonly string[]): string[] =>
  names.filter((name) => name.endsWith(".json")).map((name) => name.slice(0, -5));

/** Where the take's sound lies, which depends on how far it got. */
export function findTakeSound(root: string, record: TakeRecord): string | undefined {
  return soundPlaces(root, record).find((path) => existsSync(path));
}

/** The record goes first: sound without one is cleared away at the next start. */
export async function removeTake(root: string, record: TakeRecord): Promise<void> {
  for (const path of [takeRecordPath(root, record.id), ...soundPlaces(root, record)]) await rm(path, { force: true });
}

function soundPlaces(root: string, { id, growingFile }: TakeRecord): string[] {
  return [join(root, `${id}.wav`), keptTakePath(root, id), ...(growingFile ? [join(root, growingFile)] : [])];
}

function isTakeRecord(value: unknown): value is TakeRecord {
  if (!isRecord(value) || value.version !== 1) return false;
  const { projectId, trackId, startBeat, startedAt, transportStartSeconds, takeStart, growingFile } = value;
  return (
    [projectId, trackId].every(isNonEmptyText) &&
    [startBeat, startedAt, transportStartSeconds].every(isFiniteNumber) &&
    (takeStart === undefined || isTakeStart(takeStart)) &&
    (growingFile === undefined || (typeof growingFile === "string" && isGrowingFileName(growingFile)))
  );
}

const isTakeStart = (value: unknown): boolean =>
  isRecord(value) &&
  [value.seconds, value.beat].every(isFiniteNumber) &&
  (value.tempoBpm === undefined || (isFiniteNumber(value.tempoBpm) && value.tempoBpm > 0));
