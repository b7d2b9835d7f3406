/*
 * Answers the permission questions of pages, with one rule for the check and the request alike.
 * `decide` first compares the permission with a short list, then lets `comesFromStudio` judge who
 * is asking. Refusals go to the log, and MIDI decisions get a fuller record beside it. The main
 * window is looked up anew for each question and may be null.
 */
import type { DesktopWindow, PageProfile, PermissionQuestion } from "@corvane/desktop";
import { tellPage } from "../launch/tellPage.ts";
import { isDesktopRendererOrigin } from "./pageOrigin.ts";

/** Says why the page got no MIDI, also on the page's own console. */
export const DEBUG_MIDI_PERMISSIONS = process.env.RAVO_DEBUG_MIDI_PERMISSIONS === "1";

/** Sound and pictures come in through the audio host alone. */
const DENIED_DEVICES = ["microphone", "camera", "media", "audioCapture", "videoCapture", "desktopCapture"];
const MIDI_PERMISSIONS = ["midi", "midiSysex"];
const STUDIO_PERMISSIONS = [...MIDI_PERMISSIONS, "clipboard-sanitized-write"];

type Occasion = "check" | "request";
type WindowGetter = () => DesktopWindow | null;

/** The studio's page gets MIDI and may write to the clipboard. Nobody gets anything else. */
export function installPermissionGuards(
  profile: Pick<PageProfile, "onPermissionCheck" | "onPermissionRequest">,
  getMainWindow: WindowGetter,
): void {
  profile.onPermissionCheck((question) => decide("check", question, getMainWindow()));
  profile.onPermissionRequest((question) => decide("request", question, getMainWindow()));
}

function decide(occasion: Occasion, question: PermissionQuestion, mainWindow: DesktopWindow | null): boolean {
  const { permission, page } = question;
  // An empty `from` counts as missing too, hence `||`. The value serves the refusal log alone; the
  // decision reads `question` itself.
  const from = question.from || page?.address() || "unknown";
  if (!STUDIO_PERMISSIONS.includes(permission)) {
    // A check for "camera" is logged under `check`, one for an unlisted name such as "geolocation"
    // under `check-default`. As requests, both are logged under `request`.
    const isExpected = occasion === "request" || DENIED_DEVICES.includes(permission);
    logRefusal(isExpected ? occasion : "check-default", permission, from);
    return false;
  }
  const isGranted = comesFromStudio(question, mainWindow);
  if (MIDI_PERMISSIONS.includes(permission)) logMidiDecision(occasion, question, isGranted, mainWindow);
  if (!isGranted) logRefusal(occasion, permission, from);
  return isGranted;
}

/** The window's own page is judged by what it shows now, whatever an embedded document says of itself. */
function comesFromStudio({ page, from }: PermissionQuestion, mainWindow: DesktopWindow | null): boolean {
  // Returns early so that `from` can't help the main page: once it shows an outside address, the
  // answer is no, even if `from` names the studio.
  if (page && page === mainWindow?.page) return isDesktopRendererOrigin(page.address());
  return isDesktopRendererOrigin(from) || isDesktopRendererOrigin(page?.address());
}

function logRefusal(tag: string, permission: string, from: string): void {
  console.info(`[permissions:${tag}] Blocking permission`, permission, "from", from);
}

function logMidiDecision(
  occasion: Occasion,
  { permission, page, from }: PermissionQuestion,
  isGranted: boolean,
  mainWindow: DesktopWindow | null,
): void {
  // A refusal is recorded in any case, a grant only while debugging.
  if (isGranted && !DEBUG_MIDI_PERMISSIONS) return;
  const tag = `midi-${occasion}`;
  const record = {
    permission,
    decision: isGranted ? "granted" : "refused",
    requestingOrigin: occasion === "check" ? from : null,
    requestingUrl: occasion === "request" ? from : null,
    webContentsId: page?.id ?? null,
    webContentsUrl: page?.address() ?? null,
    mainWindowWebContentsId: mainWindow?.page.id ?? null,
    mainWindowUrl: mainWindow?.page.address() ?? null,
  };
  console.info(`[permissions:${tag}]`, record);
  if (DEBUG_MIDI_PERMISSIONS) {
    // Not awaited: `decide` owes its caller a plain boolean, so the answer can't wait for the
    // page.
    void tellPage(mainWindow, (page, { debugEvents, sendPlainEvent }) =>
      sendPlainEvent(page, debugEvents.midiPermission, { tag, ...record }),
    );
  }
}
