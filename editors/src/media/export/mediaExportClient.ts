import type {
  ExportAction,
  ExportKind,
  MediaExportCancelRequest,
  MediaExportFailureCode,
  MediaExportProgress,
  MediaExportRecovery,
  MediaExportRequest,
  MediaExportResult,
  MediaExportSummary,
  MidiExportInput,
} from "@corvane/agent";
import { desktopBridge, holdWindow } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import { pickDefined } from "@corvane/sound-catalog";
import { namesLocalPath, publicMediaErrorMessage } from "../bridge/mediaErrorMessages.ts";
import { explainExportRecovery, parseExportRecovery } from "./exportRecovery.ts";
import { trackAudioExport } from "./trackAudioExport.ts";

export const EXPORT_UNAVAILABLE_MESSAGE = "Export is only available in Corvane Desktop";
const EXPORT_FAILED_MESSAGE = "Export failed";
const ENGINE_BUSY_MESSAGE =
  "Native audio export requires desktop playback or monitor activity to be stopped before rendering.";

export const PROJECT_CHANGED_MESSAGE =
  "The project was changed during its export, so no file was written. Export it again, and edit it only afterwards.";
const PROJECT_HAS_CHANGED = /project (revision )?changed|export readiness is stale/i;

export const OTHER_PROJECT_MESSAGE =
  "Another project was opened before the export could begin, so no file was written. Go back to export the first one.";
const IS_OTHER_PROJECT = /belongs to a different project/i;

const ENGINE_IS_BUSY = /render_offline requires (live playback to be stopped|an idle sidecar)|live_playback_active/i;

const ENGINE_GONE_MESSAGE =
  "The audio engine isn't running, so nothing was exported. Press Play to start it again, then export.";
/** The engine's program: only what says why it can't be started names it. */
const ENGINE_IS_GONE = /ravo-audio-host/;

const FAILURE_CODES = {
  readiness_blocked: true,
  destination_invalid: true,
  engine_failed: true,
  asset_failed: true,
  render_failed: true,
  write_failed: true,
  rollback_incomplete: true,
  cancelled: true,
} as const satisfies Record<MediaExportFailureCode | "rollback_incomplete", true>;

/** "unavailable" is what a page outside the studio gets. */
type ExportFailureCode = keyof typeof FAILURE_CODES | "unavailable";

export type MediaExportOutcome =
  | { readonly status: "success"; readonly export: MediaExportSummary }
  | { readonly status: "cancelled"; readonly kind: ExportKind }
  | {
      readonly status: "failure";
      readonly kind: ExportKind;
      readonly code: ExportFailureCode;
      /** For the user. */
      readonly message: string;
      readonly missingAssetIds?: readonly string[];
      readonly recovery?: MediaExportRecovery;
      /** What an export that couldn't be undone has left behind. */
      readonly export?: MediaExportSummary;
    };

const KINDS: Readonly<Record<ExportAction, ExportKind>> = {
  export_midi: "midi",
  export_mix: "mix",
  export_stems: "stems",
  export_project_bundle: "project_bundle",
};

export const exportKindForAction = (action: ExportAction): ExportKind => KINDS[action];

export const getMediaExportBridge = () => desktopBridge()?.mediaExport;

/** Asks the user where to, and writes the files. Never fails: whatever goes wrong is an outcome. */
export async function runMediaExport(request: MediaExportRequest): Promise<MediaExportOutcome> {
  const kind = exportKindForAction(request.action);
  const bridge = getMediaExportBridge();
  if (!bridge) return { status: "failure", kind, code: "unavailable", message: EXPORT_UNAVAILABLE_MESSAGE };
  const release = holdWindow("file");
  try {
    const { midi, ...rest } = request;
    const reply = await bridge.runWithChooser({ ...pickDefined(rest), ...(midi && { midi: plainMidi(midi) }) });
    const outcome = readReply(reply, kind);
    if (outcome.status === "success") trackAudioExport(request, outcome.export);
    return outcome;
  } catch (error) {
    pageLogger.error("[mediaExport] The export broke off", error);
    return { status: "failure", kind, code: "write_failed", message: EXPORT_FAILED_MESSAGE };
  } finally {
    release();
  }
}

/** Notes of the project know more than a file can hold. */
const plainMidi = (midi: MidiExportInput): MidiExportInput => ({
  ...midi,
  tracks: midi.tracks.map((track) => ({
    ...track,
    notes: track.notes.map(({ pitch, startBeats, durationBeats, velocity }) => ({
      pitch,
      startBeats,
      durationBeats,
      velocity,
    })),
  })),
});

function readReply(reply: MediaExportResult, kind: ExportKind): MediaExportOutcome {
  if (reply.status === "success") return reply;
  if (reply.status === "cancelled") return { status: "cancelled", kind: reply.kind ?? kind };
  const code = Object.hasOwn(FAILURE_CODES, reply.code) ? reply.code : "write_failed";
  const failure = { status: "failure", kind: reply.kind ?? kind, code } as const;
  if (reply.code !== "rollback_incomplete") {
    const { message, missingAssetIds } = reply;
    return {
      ...failure,
      message: publicExportMessage(message, code === reply.code),
      ...pickDefined({ missingAssetIds }),
    };
  }
  const recovery = parseExportRecovery(reply.recovery);
  const message = explainExportRecovery(recovery);
  return { ...failure, message, ...pickDefined({ recovery, export: reply.export }) };
}

/** With a code that we know, the text was written for the user. */
function publicExportMessage(text: string | undefined, isCodeKnown: boolean): string {
  const message = text?.trim();
  if (!message) return EXPORT_FAILED_MESSAGE;
  // Before anything is struck out: the engine's own words say what it was.
  const told = exportRemedy(message);
  return told !== message || (isCodeKnown && !namesLocalPath(message)) ? told : publicMediaErrorMessage(message);
}

/** What others say for developers, and the user can do something about. */
export function exportRemedy(message: string): string {
  if (PROJECT_HAS_CHANGED.test(message)) return PROJECT_CHANGED_MESSAGE;
  if (IS_OTHER_PROJECT.test(message)) return OTHER_PROJECT_MESSAGE;
  if (ENGINE_IS_GONE.test(message)) return ENGINE_GONE_MESSAGE;
  return ENGINE_IS_BUSY.test(message) ? ENGINE_BUSY_MESSAGE : message;
}

/** The outcome still comes as the answer to the export itself. */
export async function cancelMediaExport(request: MediaExportCancelRequest): Promise<void> {
  try {
    const reply = await getMediaExportBridge()?.cancel(pickDefined(request));
    if (reply?.ok === false) throw new Error(reply.error);
  } catch (error) {
    pageLogger.debug("[mediaExport] The export could not be cancelled", error);
  }
}

/** Tells when the user has chosen where to, and the files are being made. Answers how to stop listening. */
export const onExportCommitting = (listener: (progress: MediaExportProgress) => void): (() => void) =>
  getMediaExportBridge()?.onProgress(listener) ?? (() => {});
