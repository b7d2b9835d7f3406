/*
 * Turns what the desktop's main process hands over into File objects for a support report: its
 * logs and a crash dump on one path, the open project on the other. Both paths ask desktopBridge()
 * and come back with nothing when there is no bridge or no bundle. Text and Base64 content go
 * through small helpers that leave out a file with nothing in it.
 */
import { desktopBridge } from "@corvane/page/desktop";
import { sessionStore } from "@corvane/page/session";
import { decodeBase64 } from "@corvane/sound-catalog";

/** What the main process has logged, as far as this side looks into it. */
interface DiagnosticBundle {
  readonly consoleTail?: string;
  readonly sidecarStderrTail?: string;
  readonly crashDumpAttachment?: { readonly filename: string; readonly contentBase64: string };
}

export async function collectDiagnosticAttachments(): Promise<File[]> {
  const bundle: DiagnosticBundle | undefined = await desktopBridge()?.getSupportDiagnosticBundle();
  if (!bundle) return [];
  // The dump is taken out of the record, so that its Base64 content isn't repeated in
  // diagnostics.json. The two tails stay in the record and get files of their own as well.
  const { crashDumpAttachment, ...record } = bundle;
  const crashDump = crashDumpFile(crashDumpAttachment);
  return [
    new File([JSON.stringify(record)], "diagnostics.json", { type: "application/json" }),
    ...textFile("studio-console.txt", bundle.consoleTail),
    ...textFile("audio-host-stderr.txt", bundle.sidecarStderrTail),
    ...(crashDump ? [crashDump] : []),
  ];
}

/** The open project in one file; nothing when there is none or it can't be had. */
export async function collectProjectBundleAttachment(
  projectId: string = sessionStore.getState().projectId,
): Promise<File | null> {
  if (!projectId) return null;
  const bundle = await desktopBridge()?.getSupportProjectBundle({ projectId });
  return bundle ? binaryFile(normalizeBundleName(bundle.fileName), bundle.contentBase64, "application/zip") : null;
}

export function normalizeBundleName(fileName: string): string {
  // Only the last part of a path counts, after either kind of slash: "a\b/Song" gives "Song" and
  // then "Song.corbundle".
  const name = (fileName.trim() || "project").replaceAll("\\", "/").split("/").at(-1)!;
  return /\.(?:corbundle|ravobundle)$/i.test(name) ? name : `${name}.corbundle`;
}

function textFile(name: string, text = ""): File[] {
  const content = text.trim();
  return content ? [new File([content], name, { type: "text/plain" })] : [];
}

function crashDumpFile(dump: DiagnosticBundle["crashDumpAttachment"]): File | null {
  if (!dump || !/\.dmp$/i.test(dump.filename)) return null;
  return binaryFile(dump.filename, dump.contentBase64, "application/octet-stream");
}

function binaryFile(name: string, contentBase64: string, type: string): File | null {
  const content = decodeBase64(contentBase64);
  // Content that can't be decoded or has no bytes makes no file.
  return content?.length ? new File([content as Uint8Array<ArrayBuffer>], name, { type }) : null;
}
