/*
 * Receives announced files in pieces over tus. POST empties the file and answers with its address,
 * HEAD tells how many bytes are there, and PATCH adds more at exactly that offset. The size of the
 * file on disk is the only record of progress, so none of these routes writes to the database.
 * Each one checks the owner and then ends an earlier request for the same file, since two writers
 * would make the measured offset worthless.
 */
import { createWriteStream } from "node:fs";
import { truncate, writeFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import type { ForUsers, SignedInAsk } from "../accounts/signedIn.ts";
import { notFound, Refusal } from "../http/refusal.ts";
import { type Route, route } from "../http/router.ts";
import type { ServiceDatabase } from "../store/openDatabase.ts";
import { type AssetRow, ownAsset } from "./assetRows.ts";
import type { StoredFiles } from "./storedFiles.ts";

const TUS_VERSION = "1.0.0";
const UPLOADS = "/files/uploads";

interface UploadTarget {
  readonly projectId: string;
  readonly assetId: string;
}

/** What a studio needs to begin an upload. It sends the metadata back with the first request. */
export const uploadOf = (host: string | undefined, target: UploadTarget): object => ({
  endpoint: `http://${host}${UPLOADS}`,
  chunkSize: 6 * 1024 * 1024,
  metadata: target,
});

/** Resumable uploads by the tus protocol: what has come is kept, and the studio goes on from there. */
export function tusRoutes(db: ServiceDatabase, files: StoredFiles, forUsers: ForUsers): Route[] {
  /** A studio that lost its connection comes back before this side has noticed. */
  const running = new Map<string, { request: IncomingMessage; ended: Promise<unknown> }>();

  async function endEarlierRequest(path: string): Promise<void> {
    const earlier = running.get(path);
    // Destroying the request makes its pipeline fail. The wait for `ended` lets it settle, so that
    // the caller doesn't measure or empty a file that is still being written to.
    earlier?.request.destroy();
    await earlier?.ended;
  }

  function expectedAsset({ userId, request }: SignedInAsk, target: Partial<UploadTarget>): AssetRow {
    if (request.headers["tus-resumable"] !== TUS_VERSION) {
      throw new Refusal(412, "TUS_VERSION", `Uploads need tus ${TUS_VERSION}.`);
    }
    const asset = ownAsset(db, userId, target);
    // Another user's asset gets the same 404 as one that doesn't exist.
    if (!asset) throw notFound("This upload");
    return asset;
  }

  async function append(asset: AssetRow, offset: number, request: IncomingMessage): Promise<void> {
    const path = files.pathOf(asset);
    // "r+" keeps the bytes before `offset`, where "w" would empty the file. It also needs the file
    // to exist, which is why POST creates it.
    const written = pipeline(request, createWriteStream(path, { flags: "r+", start: offset }));
    // For those who wait in `endEarlierRequest`: they want to know that it is over, not how. The
    // failure itself reaches this request through `written`.
    const ended = written.catch(() => {});
    running.set(path, { request, ended });
    try {
      await written;
    } finally {
      // A later request may have registered under the same path by now, and its entry has to stay.
      if (running.get(path)?.request === request) running.delete(path);
    }
    // With 1000 bytes announced and 900 there, a piece of 200 makes 1100. The file is then cut
    // back to 900, so the whole piece is dropped and the upload can go on from where it stood.
    if ((await files.sizeOf(asset)) <= asset.byte_length) return;
    await truncate(path, offset);
    throw new Refusal(413, "TOO_LARGE", "The upload is longer than it was announced.");
  }

  return [
    route(
      `POST ${UPLOADS}`,
      forUsers(async (ask) => {
        const { request, response } = ask;
        const target = readMetadata(request.headers["upload-metadata"]) as Partial<UploadTarget>;
        const asset = expectedAsset(ask, target);
        if (asset.uploaded_at) throw new Refusal(409, "ALREADY_UPLOADED", "This file is here already.");
        // A missing header becomes NaN, which equals nothing, so it is refused too.
        if (Number(request.headers["upload-length"]) !== asset.byte_length) {
          throw new Refusal(400, "INVALID_REQUEST", "The upload's length isn't the one that was announced.");
        }
        await endEarlierRequest(files.pathOf(asset));
        // Creates the file or empties it: a second POST for the same asset starts again from zero.
        await writeFile(files.pathOf(asset), "");
        const place = `${encodeURIComponent(asset.project_id)}/${encodeURIComponent(asset.asset_id)}`;
        return answer(response, 201, { Location: `http://${request.headers.host}${UPLOADS}/${place}` });
      }),
    ),
    route(
      `HEAD ${UPLOADS}/:projectId/:assetId`,
      forUsers(async (ask) => {
        const asset = expectedAsset(ask, ask.params);
        await endEarlierRequest(files.pathOf(asset));
        // Measured only after the earlier request has ended, or it could still grow. A file that
        // isn't there counts as 0.
        const offset = await files.sizeOf(asset);
        return answer(ask.response, 200, {
          "Upload-Offset": String(offset),
          "Upload-Length": String(asset.byte_length),
          "Cache-Control": "no-store",
        });
      }),
    ),
    route(
      `PATCH ${UPLOADS}/:projectId/:assetId`,
      forUsers(async (ask) => {
        const { request, response, params } = ask;
        const asset = expectedAsset(ask, params);
        if (asset.uploaded_at) throw new Refusal(409, "ALREADY_UPLOADED", "This file is here already.");
        await endEarlierRequest(files.pathOf(asset));
        const offset = await files.sizeOf(asset);
        // Compared as text, so a missing header or one written as "0900" for 900 is refused as
        // well.
        if (request.headers["upload-offset"] !== String(offset)) {
          // Not 409, which studios take for a file that is there already.
          throw new Refusal(410, "WRONG_OFFSET", "The upload goes on at another place.");
        }
        await append(asset, offset, request);
        return answer(response, 204, { "Upload-Offset": String(await files.sizeOf(asset)) });
      }),
    ),
  ];
}

/**
 * Gives undefined, which tells the server that the answer is written already and no JSON is to
 * follow.
 */
function answer(response: ServerResponse, status: number, headers: Record<string, string>): undefined {
  response.writeHead(status, { "Tus-Resumable": TUS_VERSION, ...headers }).end();
}

/** `"projectId cHJvamVjdA==,assetId YXNzZXQ="` */
function readMetadata(header: string | string[] | undefined): Record<string, string> {
  const pairs = String(header ?? "")
    .split(",")
    .map((pair) => pair.trim().split(" "));
  // A key without a value gets an empty text. Nothing is checked here: `expectedAsset` has to find
  // the row.
  return Object.fromEntries(pairs.map(([name, value = ""]) => [name, Buffer.from(value, "base64").toString()]));
}
