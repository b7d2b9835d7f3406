/*
 * Turns requests about sound files into work for the file threads, or for the previews. The jobs
 * that write a file go through `outputs.write`, which gets the path and a callback that starts the
 * job. Normalizing and decoding for listening also run under the request's id, by which the cancel
 * requests reach them. The listening decodes share one counter that limits how many run at once.
 */
import type { DecodeListeningPcmOptions, NormalizeSoundOptions } from "@corvane/agent/audioEngine";
import { AUDIO_FILE_FORMATS } from "@corvane/agent-contracts";
import type { PreviewFiles } from "../../files/previewFiles.ts";
import { type AllowedFolders, allowedOutput } from "../allowedFolders.ts";
import { HostError, invalidRequest } from "../hostError.ts";
import type { FileThreads } from "../jobs/fileThreads.ts";
import type { OutputFiles } from "../jobs/outputFiles.ts";
import { numberMember, optional, textMember } from "../members.ts";
import type { Cancellable } from "./cancellable.ts";
import type { Handlers } from "./handlers.ts";

/** Each takes a core for seconds. */
const MAX_LISTENING_JOBS = 2;

type FileRequest =
  | "probe_sample_file"
  | "preview_load_file"
  | "normalize_sound_candidate"
  | "decode_listening_pcm"
  | "cancel_normalize_sound_candidate"
  | "cancel_decode_listening_pcm";

/** Work on sound files. They may lie anywhere; only the listening copies have a folder of their own. */
export function fileRequests(
  files: FileThreads,
  previews: PreviewFiles,
  folders: AllowedFolders,
  outputs: OutputFiles,
  cancellable: Cancellable,
): Handlers<FileRequest> {
  // Shared by all requests to the handlers returned below. It goes up just before a decode starts
  // and down once that has settled, so it stays between 0 and MAX_LISTENING_JOBS.
  let listeningJobs = 0;
  return {
    probe_sample_file: (members) => {
      const peaksPath = textMember(members, "peaksPath");
      const options = { absolutePath: textMember(members, "absolutePath"), format: textMember(members, "format") };
      return outputs.write(peaksPath, () => files.ask("probe", { ...options, peaksPath }));
    },

    preview_load_file: (members) =>
      previews.load({
        previewId: textMember(members, "previewId"),
        absolutePath: textMember(members, "absolutePath"),
        format: textMember(members, "format"),
        sizeBytes: numberMember(members, "sizeBytes"),
        modifiedMs: numberMember(members, "modifiedMs"),
      }),

    normalize_sound_candidate: (members, id) => {
      // Read before `cancellable.run`, so a member that is refused throws straight out of the
      // handler and not through a promise. Callers must be ready for both.
      const options: NormalizeSoundOptions = {
        inputFilePath: textMember(members, "inputFilePath"),
        outputFilePath: textMember(members, "outputFilePath"),
        // The normalizer knows its profiles and refuses others.
        profileId: textMember(members, "profileId") as NormalizeSoundOptions["profileId"],
        profileVersion: textMember(members, "profileVersion") as "1",
        targetFrameCount: optional(numberMember, members, "targetFrameCount"),
      };
      return cancellable.run(id, (signal) => {
        return outputs.write(options.outputFilePath, () => files.ask("normalize", options, signal));
      });
    },

    decode_listening_pcm: (members, id) =>
      cancellable.run(id, async (signal) => {
        const format = AUDIO_FILE_FORMATS.find((each) => each === members.format);
        if (!format) throw invalidRequest(`format must be one of ${AUDIO_FILE_FORMATS.join(", ")}`);
        const maxSeconds = numberMember(members, "maxSeconds");
        if (maxSeconds <= 0) throw invalidRequest("maxSeconds must be above 0");
        // The job gets the path that `allowedOutput` returned, not the one from the request, so
        // the path that was checked is the one written to.
        const options: DecodeListeningPcmOptions = {
          inputFilePath: textMember(members, "inputFilePath"),
          format,
          maxSeconds,
          outputFilePath: await allowedOutput(textMember(members, "outputFilePath"), folders.outputs),
        };
        // There is no await between this check and the increment, so two requests can't both take
        // the last free place. While 2 decodes run, a third is refused at once and doesn't queue.
        if (listeningJobs >= MAX_LISTENING_JOBS) {
          throw new HostError("listening_busy", "Other files are being decoded to be listened to.");
        }
        listeningJobs++;
        try {
          // The `await` matters: with a plain `return` the `finally` would run at once and give
          // the place away while the job still goes on. It also runs when the job fails or is
          // cancelled.
          return await outputs.write(options.outputFilePath, () => files.ask("decodeListening", options, signal));
        } finally {
          listeningJobs--;
        }
      }),

    cancel_normalize_sound_candidate: cancellable.cancel,
    cancel_decode_listening_pcm: cancellable.cancel,
  };
}
