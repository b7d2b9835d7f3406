import { isRecord } from "@corvane/sound-catalog";
import type { ClientToolEntry } from "../clientTool.ts";
import { fullReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const generateAudioToolEntry: ClientToolEntry = {
  ...defineUnbuiltTool("generate_audio", fullReceiptToolResults),
  recordAction: (_variant, input) =>
    isRecord(input) && isRecord(input.request) ? `generated_audio.${input.request.kind}` : undefined,
};
