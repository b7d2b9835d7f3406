/*
 * Takes a drop request off the main process's message bus, checks it and passes it on to the page
 * as an event. The checks run in order and the first to fail gives the reason in the reply, so the
 * page hears of a drop only once all have passed. The outcome goes back through the `respond`
 * function that came with the message.
 */
import { stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { type DriverDrop, driverDropSchema, fileBrowserEvents, sendEdgeEvent } from "@corvane/agent";
import type { DesktopWindow } from "@corvane/desktop";
import { isRecord } from "@corvane/sound-catalog";

export const DRIVER_DROP_FILES_CHANNEL = "driver/drop-files";

type DriverDropReply =
  | { ok: true; drop: DriverDrop }
  | { ok: false; reason: "renderer_sender" | "invalid_request" | "file_not_found" | "no_window" };

/** What the parts of the main process tell each other by. */
interface MainMessageBus {
  on(channel: string, listener: (event: unknown, request: unknown) => void): unknown;
}

type DropWindow = Pick<DesktopWindow, "isDestroyed"> & { page: Pick<DesktopWindow["page"], "send"> };

/** Lets an automation driver drop files into the page as a person would. Answers whether it may. */
export function registerDriverDropFiles(
  bus: MainMessageBus,
  { enabled }: { readonly enabled: boolean },
  getMainWindow: () => DropWindow | null,
): boolean {
  if (!enabled) return false;
  bus.on(DRIVER_DROP_FILES_CHANNEL, async (message, request) => {
    const event = isRecord(message) ? message : {};
    const reply = await deliverDriverDrop(event, request, getMainWindow);
    // Without `respond` the drop is carried out all the same, but its outcome is told to nobody.
    if (typeof event.respond === "function") event.respond(reply);
  });
  return true;
}

export async function deliverDriverDrop(
  event: Readonly<Record<string, unknown>>,
  request: unknown,
  getMainWindow: () => DropWindow | null,
): Promise<DriverDropReply> {
  if (event.sender) return { ok: false, reason: "renderer_sender" };
  const { success, data: drop } = driverDropSchema.safeParse(request);
  if (!success) return { ok: false, reason: "invalid_request" };
  // One bad path refuses the whole drop, so the page never gets part of a list.
  for (const path of drop.paths) {
    if (!(await isRegularFile(path))) return { ok: false, reason: "file_not_found" };
  }
  // Asked for only now, since the window may have closed while the files were looked at.
  const window = getMainWindow();
  if (!window || window.isDestroyed()) return { ok: false, reason: "no_window" };
  sendEdgeEvent(window.page, fileBrowserEvents.driverDrop, drop);
  return { ok: true, drop };
}

async function isRegularFile(path: string): Promise<boolean> {
  if (!isAbsolute(path) || path.includes("\0")) return false;
  // `stat` follows links, so a link to a file counts as one. Any failure counts as no file.
  return stat(path).then(
    (status) => status.isFile(),
    () => false,
  );
}
