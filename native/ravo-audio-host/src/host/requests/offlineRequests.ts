/*
 * Renders a plan to a file, or analyzes it, on the offline threads. Both requests gather the same
 * parts: the request itself, its plan and setup batch from the line or from files, and the loaded
 * samples. A render goes through `outputs` and can be refused while the engine plays; analyses run
 * one at a time. Both run under their request's id, so one cancel handler serves both.
 */
import type { SidecarAnalyzeOfflineRequest, SidecarRenderOfflineRequest } from "@corvane/agent/audioEngine";
import { type AllowedFolders, allowedOutput } from "../allowedFolders.ts";
import { HostError, invalidRequest } from "../hostError.ts";
import type { OfflineParts } from "../jobs/offlineJob.ts";
import type { OfflineThreads } from "../jobs/offlineThreads.ts";
import type { OutputFiles } from "../jobs/outputFiles.ts";
import { type Members, textMember } from "../members.ts";
import type { Samples } from "../samples.ts";
import type { Cancellable } from "./cancellable.ts";
import type { Handlers } from "./handlers.ts";
import { partSourceOf } from "./partSourceOf.ts";

type OfflineRequest = "render_offline" | "analyze_offline" | "cancel_analyze_offline";

/** Plans that become files or figures, made while the music goes on. */
export function offlineRequests(
  samples: Samples,
  folders: AllowedFolders,
  threads: OfflineThreads,
  outputs: OutputFiles,
  cancellable: Cancellable,
  isPlaying: () => boolean,
): Handlers<OfflineRequest> {
  let isAnalyzing = false;

  async function partsOf<Request>(members: Members): Promise<OfflineParts<Request>> {
    // Taken out here so that a plan or batch sent in the line travels to the thread once, as a
    // part, and not again inside `request`.
    const { playbackPlan: _plan, setupBatch: _batch, ...request } = members;
    return {
      request: request as Omit<Request, "playbackPlan" | "setupBatch">,
      plan: await partSourceOf(members, "playbackPlan", folders.plans),
      setupBatch: await partSourceOf(members, "setupBatch", folders.plans),
    };
  }

  return {
    render_offline: (members, id) =>
      cancellable.run(id, async (signal) => {
        const outputFilePath = textMember(members, "outputFilePath");
        const outputFile = await allowedOutput(outputFilePath, folders.outputs);
        // Only a request that asks for `require_idle` is refused; others render beside the music.
        if (members.workspacePolicy === "require_idle" && isPlaying()) {
          throw new HostError("AUDIO_ENGINE_BUSY", "The engine is playing.");
        }
        const parts = await partsOf<SidecarRenderOfflineRequest>(members);
        // `samples.all` waits for samples that are still loading. One that fails to load is absent
        // from the list and doesn't fail the render.
        const task = { ...parts, samples: await samples.all(), outputFile };
        const rendered = await outputs.write(outputFile, () => threads.ask("render", task, signal));
        // The client gets back the path as it sent it, while the job wrote to the checked
        // `outputFile`. Coming last, these two members win over any of the same name in
        // `rendered`.
        return { ...rendered, outputEncoding: "file", outputFilePath };
      }),

    analyze_offline: async (members, id) => {
      // Checked and set with no await between, so the second of two requests that come together is
      // refused.
      if (isAnalyzing) throw new HostError("AUDIO_ENGINE_BUSY", "Another analysis is running.");
      isAnalyzing = true;
      try {
        // It may be given up in the same breath, or while samples are still being loaded.
        return await cancellable.run(id, async (signal) => {
          const parts = await partsOf<SidecarAnalyzeOfflineRequest>(members);
          if (!parts.plan) throw invalidRequest("analyze_offline requires a valid playbackPlan");
          return await threads.ask("analyze", { ...parts, samples: await samples.all() }, signal);
        });
      } finally {
        isAnalyzing = false;
      }
    },

    /** For renders, too. */
    cancel_analyze_offline: cancellable.cancel,
  };
}
