import type { PageChannel } from "./pageChannel.ts";

export interface SupportProjectBundle {
  fileName: string;
  contentBase64: string;
  byteLength: number;
  /** Assets that were too large to come along. */
  omittedAssetCount: number;
}

type Fields = Record<string, unknown>;

/** What a support report is made of. A part that can't be had is left out of the report. */
export function supportMembers(road: PageChannel) {
  async function askForRecord(channel: string, ...args: unknown[]): Promise<Fields | undefined> {
    const answer = await road.invoke(channel, ...args).catch(() => undefined);
    return typeof answer === "object" && answer !== null && !Array.isArray(answer) ? (answer as Fields) : undefined;
  }
  return {
    getSupportRuntimeInfo: () => askForRecord("support/runtime-info"),
    getSupportDiagnosticBundle: () => askForRecord("support/diagnostic-bundle"),
    async getSupportProjectBundle(input: { projectId: string }): Promise<SupportProjectBundle | undefined> {
      const projectId = typeof input?.projectId === "string" ? input.projectId : "";
      const bundle = await askForRecord("support/project-bundle", { projectId });
      const { fileName, contentBase64, byteLength, omittedAssetCount } = bundle ?? {};
      const isWhole =
        typeof fileName === "string" &&
        typeof contentBase64 === "string" &&
        Number.isSafeInteger(byteLength) &&
        Number.isSafeInteger(omittedAssetCount);
      return isWhole ? ({ fileName, contentBase64, byteLength, omittedAssetCount } as SupportProjectBundle) : undefined;
    },
  };
}
