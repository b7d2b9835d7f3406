import { AUDIO_ENGINE_ABI_VERSION, buildEffectLayoutTable, type SidecarDiagnostics } from "@corvane/agent/audioEngine";
import type { OutputDevice } from "./device/outputDevice.ts";
import type { LiveDiagnostics } from "./live/liveEngine.ts";

interface HostFigures
  extends Pick<
    SidecarDiagnostics,
    | "configured"
    | "lastError"
    | "lastCommandBatchSequence"
    | "underrunCount"
    | "inputDroppedFrames"
    | "mailboxSupersedes"
  > {
  device: OutputDevice;
}

/** A record must fit into a line, and the names of these groups may be of any length. */
const MAX_GROUPS = 100;
const MAX_GROUP_ID_LENGTH = 128;

/** Everything the studio wants to know, put together from the engine, the device and the host itself. */
export function diagnosticsRecord(live: LiveDiagnostics, { device, ...figures }: HostFigures): SidecarDiagnostics {
  const { leadSeconds, coreShare: _, scheduledCommandGroups = [], ...engine } = live;
  const opened = device.describe(leadSeconds);
  return {
    engineReady: true,
    negotiation: {
      requestedVersion: AUDIO_ENGINE_ABI_VERSION,
      acceptedVersion: AUDIO_ENGINE_ABI_VERSION,
      minimumSupportedVersion: AUDIO_ENGINE_ABI_VERSION,
      maximumSupportedVersion: AUDIO_ENGINE_ABI_VERSION,
      backendMode: "native",
      error: null,
    },
    effectLayout: buildEffectLayoutTable(opened.sampleRate),
    ...opened,
    ...engine,
    scheduledCommandGroups: scheduledCommandGroups
      .filter(({ scheduleGroupId }) => scheduleGroupId.length <= MAX_GROUP_ID_LENGTH)
      .slice(0, MAX_GROUPS),
    ...figures,
  };
}
