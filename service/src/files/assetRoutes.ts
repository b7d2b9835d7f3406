/*
 * Takes in the files of a project and hands them out again. A reservation writes the row and names
 * the place for the upload, the tus routes take the bytes, and finalization compares them with the
 * row and sets `uploaded_at`. That column is the state which the steps share: until it is set, no
 * download is authorized. An authorization returns a signed address, and the route behind that
 * checks the signature instead of a session.
 */
import { createHmac } from "node:crypto";
import { createReadStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import {
  generatedAssetProvenanceSchema,
  generatedAssetProvenanceSourceSchema,
  redactedGeneratedAssetProvenanceSchema,
} from "@corvane/sound-catalog";
import { z } from "zod";
import { isSameSecret, newSecret } from "../accounts/secrets.ts";
import type { ForUsers, SignedInAsk } from "../accounts/signedIn.ts";
import { notFound, Refusal } from "../http/refusal.ts";
import { checked, readJson } from "../http/requestBody.ts";
import { type Handler, type Route, route } from "../http/router.ts";
import { ownProject } from "../projects/projectAccess.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { type AssetRow, findAsset, ownAsset } from "./assetRows.ts";
import { objectKeyOf, type StoredFiles } from "./storedFiles.ts";
import { tusRoutes, uploadOf } from "./tusUploads.ts";
import { collectUnused, scheduleUnused } from "./unusedFiles.ts";

const DOWNLOAD_MS = 60 * 60 * 1000;
const MAX_ASSET_BYTES = 4 * 1024 ** 3;

const factsSchema = z.object({
  mediaType: z.string().max(128).optional(),
  durationSeconds: z.number().optional(),
  channels: z.number().optional(),
  sampleRate: z.number().optional(),
  generatedProvenance: z.union([generatedAssetProvenanceSchema, redactedGeneratedAssetProvenanceSchema]).optional(),
});
type AssetFacts = z.infer<typeof factsSchema>;

/**
 * Told at the reservation and again at the finalization, which has to repeat the same values. The
 * hash must be in lower case, as it is compared as text.
 */
const identity = {
  contentHash: z.string().regex(/^[0-9a-f]{64}$/),
  byteLength: z.int().positive().max(MAX_ASSET_BYTES),
};
const reservationSchema = factsSchema.extend({
  ...identity,
  generatedProvenanceSource: generatedAssetProvenanceSourceSchema.optional(),
});
const finalizationSchema = z.object(identity);
const assetIdSchema = z.string().regex(/^[\w.-]{1,128}$/);

export function assetRoutes(db: ServiceDatabase, files: StoredFiles, forUsers: ForUsers): Route[] {
  // With a new key at each start no address of a file holds for long.
  const signingKey = newSecret();
  // The expiry is signed along with the file's key, so an address whose `expires` was changed no
  // longer fits its signature.
  const sign = (asset: AssetRow, expires: string) =>
    createHmac("sha256", signingKey)
      .update(`${expires} ${objectKeyOf(asset)}`)
      .digest("base64url");

  const assetRoute = (path: string, handle: Handler<SignedInAsk>) =>
    route(
      `POST /agent/projects/:projectId/assets/${path}`,
      forUsers((ask) => {
        // Throws before the handler runs, so the handlers below can rely on the project being the
        // user's own.
        ownProject(db, ask.userId, ask.params.projectId);
        return handle(ask);
      }),
    );

  return [
    assetRoute("gc/schedule", ({ params }) => scheduleUnused(db, params.projectId)),
    assetRoute("gc/collect", async ({ params }) => ({
      collected: await collectUnused(db, files, params.projectId),
      skippedReferenced: [],
    })),
    assetRoute(":assetId/reservation", async ({ request, params, userId }) => {
      const place = { projectId: params.projectId, assetId: checked(assetIdSchema, params.assetId) };
      const asset = await reserve(db, files, { ...place, userId }, await readJson(request, reservationSchema));
      const objectKey = objectKeyOf(asset);
      // No upload address is given here, so the studio has nothing more to send.
      if (asset.uploaded_at) return { state: "available", objectKey };
      return { state: "reserved", objectKey, upload: uploadOf(request.headers.host, place) };
    }),
    assetRoute(":assetId/finalization", async ({ request, params, userId }) => {
      const { contentHash, byteLength } = await readJson(request, finalizationSchema);
      const asset = ownAsset(db, userId, params);
      if (!asset) throw notFound("This file");
      const isExpected = asset.content_hash === contentHash && asset.byte_length === byteLength;
      // A file that is already uploaded isn't verified again, so a repeated finalization with the
      // same values succeeds without reading it.
      if (!isExpected || !(asset.uploaded_at || (await files.verify(asset)))) {
        // Only an unfinished upload is removed. A finalization with wrong values must not cost the
        // project a file that is already available.
        if (!asset.uploaded_at) await files.remove(asset);
        throw new Refusal(422, "VERIFICATION_FAILED", "Storage object verification failed");
      }
      markUploaded(db, asset);
      return { ok: true, state: "available" };
    }),
    assetRoute(":assetId/download-authorization", ({ request, params, userId }) => {
      const asset = ownAsset(db, userId, params);
      if (!asset?.uploaded_at) throw notFound("This file");
      const expires = String(Date.now() + DOWNLOAD_MS);
      // Each id is encoded on its own, so a slash within one can't add a segment to the path.
      const place = [asset.project_id, asset.asset_id].map(encodeURIComponent).join("/");
      const query = new URLSearchParams({ expires, signature: sign(asset, expires) });
      const { mediaType, generatedProvenance } = factsOf(asset);
      return {
        signedUrl: `http://${request.headers.host}/files/${place}?${query}`,
        contentHash: asset.content_hash,
        byteLength: asset.byte_length,
        objectKey: objectKeyOf(asset),
        ...(mediaType && { mediaType }),
        ...(generatedProvenance && { generatedProvenance }),
      };
    }),
    ...tusRoutes(db, files, forUsers),
    route("GET /files/:projectId/:assetId", async ({ request, params, query, response }) => {
      const asset = findAsset(db, params.projectId, params.assetId);
      const expires = query.get("expires") ?? "";
      // The signature is made anew from the row as it is now and the expiry in the address. A
      // missing `expires` is signed as an empty text and then counts as 0, which is long past.
      const isAllowed = asset && isSameSecret(query.get("signature") ?? "", sign(asset, expires));
      if (!isAllowed || Number(expires) < Date.now()) throw notFound("This file");
      const length = asset.byte_length;
      // Otherwise the answer would break off, and the studio would take that for its line's fault for ever.
      if ((await files.sizeOf(asset)) !== length) throw notFound("This file");
      // With 250 bytes and "bytes=100-", `start` is 100: the answer is a 206 with a length of 150
      // and the range "bytes 100-249/250".
      const start = continuedAt(request.headers.range, length);
      response.writeHead(start > 0 ? 206 : 200, {
        "Content-Type": "application/octet-stream",
        "Content-Length": length - start,
        "X-Content-Type-Options": "nosniff",
        ...(start > 0 && { "Content-Range": `bytes ${start}-${length - 1}/${length}` }),
      });
      // Waits until the file has been sent. The answer is already written by then, so there is
      // nothing left to return.
      await pipeline(createReadStream(files.pathOf(asset), { start }), response);
      return undefined;
    }),
  ];
}

/** Where an interrupted download goes on. Any other range is answered with the whole file. */
function continuedAt(range: string | undefined, length: number): number {
  // Only an open-ended range matches; "bytes=0-99" gives 0. A start at or behind the end also
  // gives 0, so "bytes=250-" of 250 bytes brings the whole file with a 200.
  const start = Number(range?.match(/^bytes=(\d+)-$/)?.[1] ?? 0);
  return start < length ? start : 0;
}

const factsOf = ({ facts }: AssetRow): AssetFacts => JSON.parse(facts);

/** A message may have come before the file that it names. */
function markUploaded(db: ServiceDatabase, { project_id, asset_id }: AssetRow): void {
  // Can be run again without harm: `coalesce` keeps the first upload time, and `was_used` never
  // goes back to false. The search through the project's chats catches messages that were saved
  // before the upload was finished.
  statement(
    db,
    `UPDATE assets SET uploaded_at = coalesce(uploaded_at, ?),
       was_used = was_used OR EXISTS (
         SELECT 1 FROM chats WHERE chats.project_id = assets.project_id AND instr(messages, asset_id) > 0
       )
     WHERE project_id = ? AND asset_id = ?`,
  ).run(Date.now(), project_id, asset_id);
}

/** A file that is here already is answered as it is; an upload that was begun can go on. */
async function reserve(
  db: ServiceDatabase,
  files: StoredFiles,
  { projectId, assetId, userId }: { projectId: string; assetId: string; userId: string },
  { contentHash, byteLength, generatedProvenanceSource, ...facts }: z.infer<typeof reservationSchema>,
): Promise<AssetRow> {
  const known = findAsset(db, projectId, assetId);
  const isOwn = known?.user_id === userId;
  // Only the hash decides whether the content is the same. An unfinished upload with the same hash
  // keeps its bytes and can go on; with another hash they are removed below, or the new upload
  // would meet the remains of the old one.
  const isSame = isOwn && known.content_hash === contentHash;
  if (isSame && known.uploaded_at) return known;
  // An uploaded file is never replaced by its owner under the same id; other content needs a new
  // one.
  if (isOwn && known.uploaded_at) throw new Refusal(422, "ASSET_DIFFERS", "Another file is stored under this id.");
  if (known && !isSame) await files.remove(known);

  // Provenance can be carried over from another file of the user. When that isn't found or has
  // none, `origin` is undefined and `JSON.stringify` leaves it out.
  const source = generatedProvenanceSource && ownAsset(db, userId, generatedProvenanceSource);
  const origin = source && factsOf(source).generatedProvenance;
  // Replacing makes a new row, so columns that aren't listed, `uploaded_at` among them, fall back
  // to their defaults. In the facts, provenance sent with the request stands behind `origin` and
  // so wins over it.
  return statement<AssetRow>(
    db,
    `INSERT OR REPLACE INTO assets (project_id, asset_id, user_id, content_hash, byte_length, facts, reserved_at)
     VALUES (?, ?, ?, ?, ?, ?, ?) RETURNING *`,
  ).get(
    projectId,
    assetId,
    userId,
    contentHash,
    byteLength,
    JSON.stringify({ generatedProvenance: origin, ...facts }),
    Date.now(),
  )!;
}
