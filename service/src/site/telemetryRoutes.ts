/*
 * Takes events and reports from the studio and writes them into the data folder. Events and
 * analytics end up in one file, a line of JSON each, by way of write; a report gets a folder of
 * its own with its message, context and attachments. All of it goes through forUsers, except for
 * events that come with an origin but no token.
 */
import { randomUUID } from "node:crypto";
import { appendFileSync, mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { apiContracts } from "@corvane/api-contracts";
import { z } from "zod";
import type { ForUsers } from "../accounts/signedIn.ts";
import { signInRequired } from "../http/refusal.ts";
import { checked, MIB, readBody, readJson } from "../http/requestBody.ts";
import { contractRoute, type Handler, type Route } from "../http/router.ts";

const MAX_BEACON_BYTES = 64 * 1024;
const MAX_FILE_BYTES = 10 * MIB;
/** With a report comes the project that it is about. */
const MAX_REPORT_BYTES = 256 * MIB;

const eventsSchema = z.object({ events: z.array(z.record(z.string(), z.unknown())) });
/**
 * Loose, so that fields beyond these two are kept and written down too.
 */
const analyticsSchema = z.looseObject({ eventType: z.string(), externalRef: z.string() });

/** What a studio tells about its use stays in files on this machine. */
export function telemetryRoutes(dataFolder: string, forUsers: ForUsers): Route[] {
  const eventsPath = join(dataFolder, "events.jsonl");
  const reportsFolder = join(dataFolder, "reports");

  // Runs without awaiting anything, so no other request of this process can write between the look
  // at the size and the appending.
  function write(entries: readonly object[]): void {
    const text = entries.map((entry) => `${JSON.stringify(entry)}\n`).join("");
    const size = statSync(eventsPath, { throwIfNoEntry: false })?.size ?? 0;
    // A file that would grow past the limit is dropped whole and begun anew. At 10 MiB less 100
    // bytes, an entry of 300 bytes removes all earlier ones and then stands alone.
    if (size + Buffer.byteLength(text) > MAX_FILE_BYTES) rmSync(eventsPath, { force: true });
    appendFileSync(eventsPath, text, { mode: 0o600 });
  }

  const takeEvents =
    (maxBytes: number): Handler =>
    async ({ request }) => {
      const { events } = await readJson(request, eventsSchema, maxBytes);
      write(events);
      return { success: true, stored: events.length };
    };
  const takeUserEvents = forUsers(takeEvents(MIB));
  const takeBeacon = takeEvents(MAX_BEACON_BYTES);

  return [
    // A page that is being closed can't send a token along. Its origin has been checked already.
    contractRoute(apiContracts.telemetry.events, (ask) => {
      const { authorization, origin } = ask.request.headers;
      if (authorization) return takeUserEvents(ask);
      if (!origin) throw signInRequired();
      return takeBeacon(ask);
    }),
    contractRoute(
      apiContracts.telemetry.analytics,
      forUsers(async ({ request }) => {
        write([await readJson(request, analyticsSchema)]);
        return { success: true };
      }),
    ),
    contractRoute(
      apiContracts.support.report,
      forUsers(async ({ request }) => {
        const body = await readBody(request, MAX_REPORT_BYTES);
        const type = request.headers["content-type"] ?? "";
        // Response is used for its parser of forms, which finds the boundary in the content type.
        // A body that can't be parsed gives an empty form, so it's refused for its missing
        // message.
        const form = await new Response(body, { headers: { "content-type": type } })
          .formData()
          .catch(() => new FormData());
        const message = checked(z.string("message is missing"), form.get("message"));
        // Windows allows no colons in names. The time sorts the folders, and the random part keeps
        // reports of one moment apart.
        const folder = join(
          reportsFolder,
          `${new Date().toISOString().replaceAll(":", "-")} ${randomUUID().slice(0, 8)}`,
        );
        mkdirSync(folder, { recursive: true, mode: 0o700 });
        writeFileSync(join(folder, "message.txt"), message);
        const context = form.get("context");
        if (typeof context === "string") writeFileSync(join(folder, "context.json"), context);
        for (const [index, file] of form.getAll("attachments").entries()) {
          if (typeof file === "string") continue;
          // "my song.wav" becomes "my_song.wav", and slashes are replaced too, so they can't lead
          // to another folder. The end is kept because the extension stands there. The number in
          // front keeps files of one name apart.
          const name = file.name.replace(/[^\w.-]+/g, "_").slice(-100);
          writeFileSync(join(folder, `${index + 1}-${name}`), Buffer.from(await file.arrayBuffer()));
        }
        return { ok: true };
      }),
    ),
  ];
}
