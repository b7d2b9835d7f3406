import type { SidecarAnalyzeOfflineRequest, SidecarRenderOfflineRequest } from "@corvane/agent";
import { type AllowedFolders, allowedOutput } from "../allowedFolders.ts";
import { HostError, invalidRequest } from "../hostError.ts";
import type { OfflineTasks } from "../jobs/offlineThread.ts";
import { type Members, textMember } from "../members.ts";
import type { Samples } from "../samples.ts";
import { Thread } from "../threads/thread.ts";
import type { Cancellable } from "./cancellable.ts";
import type { Handlers } from "./handlers.ts";
import { planSourceOf } from "./planSourceOf.ts";

type OfflineRequest = "render_offline" | "analyze_offline" | "cancel_analyze_offline";

/** Plans that become files or figures, each in a thread of its own while the music goes on. */
export function offlineRequests(
  samples: Samples,
  folders: AllowedFolders,
  cancellable: Cancellable,
  isPlaying: () => boolean,
): Handlers<OfflineRequest> {
  let isAnalyzing = false;
  return {
    render_offline: async (members) => {
      const outputFilePath = textMember(members, "outputFilePath");
      const outputFile = await allowedOutput(outputFilePath, folders.outputs);
      if (members.workspacePolicy === "require_idle" && isPlaying()) {
        throw new HostError("AUDIO_ENGINE_BUSY", "The engine is playing.");
      }
      const plan = await planSourceOf(members, "playbackPlan", folders.plans);
      const request = withoutPlan(members) as unknown as SidecarRenderOfflineRequest;
      const task = { request, plan, samples: await samples.all(), outputFile };
      const rendered = await inThread((thread) => thread.ask("render", task));
      return { ...rendered, outputEncoding: "file", outputFilePath };
    },

    analyze_offline: async (members, id) => {
      if (isAnalyzing) throw new HostError("AUDIO_ENGINE_BUSY", "Another analysis is running.");
      isAnalyzing = true;
      try {
        const plan = await planSourceOf(members, "playbackPlan", folders.plans);
        if (!plan) throw invalidRequest("analyze_offline requires a valid playbackPlan");
        const request = withoutPlan(members) as unknown as SidecarAnalyzeOfflineRequest;
        const task = { request, plan, samples: await samples.all() };
        return await cancellable.run(id, (signal) => inThread((thread) => thread.ask("analyze", task, signal)));
      } finally {
        isAnalyzing = false;
      }
    },

    cancel_analyze_offline: cancellable.cancel,
  };
}

async function inThread<Result>(task: (thread: Thread<OfflineTasks>) => Promise<Result>): Promise<Result> {
  const thread = new Thread<OfflineTasks>(new URL("../jobs/offlineThread.ts", import.meta.url));
  try {
    return await task(thread);
  } finally {
    await thread.stop();
  }
}

function withoutPlan({ playbackPlan: _plan, ...request }: Members): Members {
  return request;
}
