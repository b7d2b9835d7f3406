import type { AudioImportResult, MediaFailureCode } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { CONVERT_UNREADABLE, MAKE_SMALLER } from "../import/importFailures.ts";
import { MEDIA_ERROR_MESSAGES, publicMediaErrorMessage } from "./mediaErrorMessages.ts";

/** The text is for the user. */
export interface MediaRequestFailure {
  readonly ok: false;
  readonly error: string;
  readonly code?: MediaFailureCode;
}

type PickedAudioFile =
  | { readonly ok: true; readonly cancelled: true }
  | { readonly ok: true; readonly cancelled: false; readonly importResult: AudioImportResult }
  | MediaRequestFailure;

interface AudioPick {
  readonly projectId: string;
  /** The dialog may stay open for as long as it likes; from now on the file is on its way. */
  readonly onPicked?: () => void;
}

/** Lets the user pick an audio file, and brings it into the project. */
export async function pickAndImportAudio({ projectId, onPicked }: AudioPick): Promise<PickedAudioFile> {
  const audioImport = desktopBridge()?.audioImport;
  if (!audioImport) return { ok: false, error: MEDIA_ERROR_MESSAGES.picker_unavailable };
  const assetId = crypto.randomUUID();
  const stopListening = audioImport.onPicked((picked) => {
    if (picked.assetId === assetId) onPicked?.();
  });
  try {
    const picked = await audioImport.pickAndImport({ projectId, assetId });
    return picked.ok ? picked : { ...picked, error: describeRefusal(picked) };
  } catch (error) {
    return { ok: false, error: publicMediaErrorMessage(error, "picker_failed") };
  } finally {
    stopListening();
  }
}

/** Other texts of the same code say by themselves what to do. */
const UNREADABLE = "Audio file couldn't be read.";

function describeRefusal({ code, error }: MediaRequestFailure): string {
  if (code === "unsupported_format") return "Unsupported audio format. Choose a WAV, AIFF, FLAC, MP3 or OGG file.";
  if (code === "too_large") return `${error} ${MAKE_SMALLER}`;
  return error === UNREADABLE ? `${error} ${CONVERT_UNREADABLE}` : publicMediaErrorMessage(error, "picker_failed");
}

/** For a file of the project that ended up in no clip and no instrument. One that is in use after all stays. */
export async function requestUnreferencedAssetGc(asset: {
  readonly projectId: string;
  readonly assetId: string;
}): Promise<{ readonly ok: true; readonly scheduled: boolean } | MediaRequestFailure> {
  const audioImport = desktopBridge()?.audioImport;
  if (!audioImport?.scheduleUnreferencedAssetGc) return { ok: false, error: MEDIA_ERROR_MESSAGES.cleanup_unavailable };
  try {
    const reply = await audioImport.scheduleUnreferencedAssetGc(asset);
    return reply.ok ? reply : { ok: false, error: publicMediaErrorMessage(reply.error, "cleanup_failed") };
  } catch (error) {
    return { ok: false, error: publicMediaErrorMessage(error, "cleanup_failed") };
  }
}

/** Nobody waits for it: what can't be released now is found by the next clean-up. */
export function discardImportedAssets(projectId: string, assets: readonly Pick<AudioImportResult, "assetId">[]): void {
  for (const { assetId } of assets) void requestUnreferencedAssetGc({ projectId, assetId });
}
