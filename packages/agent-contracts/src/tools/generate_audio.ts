import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const generateAudioTool = defineTool({
  name: "generate_audio",
  order: 170,
  strategy: "prepare-then-queue",
  writes: "project",
  card: { kind: "mutation", label: "Generate audio", progress: "Generating audio" },
  provider: { repairStringifiedFields: ["request"] },
  inputSchema: z.never(),
  available: (features) => features.audioTrackSoundGenerationEnabled,
  description: "",
});
