/*
 * Builds the support calls of the page bridge from three plain clients that share one page
 * channel. Each call passes its pending answer through `recordOrNothing`, which turns a rejection
 * or an answer of the wrong shape into undefined, so a caller tests for undefined instead of
 * catching. The project bundle is also checked field by field before it is handed on.
 */
import type { PlainEdges, SupportProjectBundle, SupportRuntimeInfo } from "@corvane/agent";
import { createPlainClient, type PageChannel } from "./pageChannel.ts";

/** What a support report is made of. A part that can't be had is left out of the report. */
export function supportMembers(road: PageChannel, edges: PlainEdges) {
  const { getRuntimeInfo } = createPlainClient(road, edges.runtimeInfoEdge);
  const { getDiagnosticBundle } = createPlainClient(road, edges.diagnosticBundleEdge);
  const { getProjectBundle } = createPlainClient(road, edges.supportProjectEdge);
  return {
    getSupportRuntimeInfo: (): Promise<SupportRuntimeInfo | undefined> => recordOrNothing(getRuntimeInfo()),
    getSupportDiagnosticBundle: () => recordOrNothing(getDiagnosticBundle()),
    async getSupportProjectBundle(input: { projectId: string }): Promise<SupportProjectBundle | undefined> {
      // The type isn't enforced at run time: a missing input, or a projectId that isn't a string,
      // is sent as an empty text.
      const projectId = typeof input?.projectId === "string" ? input.projectId : "";
      const bundle = await recordOrNothing(getProjectBundle({ projectId }));
      if (!bundle) return undefined;
      const { fileName, contentBase64, byteLength, omittedAssetCount } = bundle;
      // One bad field drops the whole bundle. `Number.isSafeInteger` also refuses NaN, fractions
      // and numbers sent as text.
      const isWhole =
        typeof fileName === "string" &&
        typeof contentBase64 === "string" &&
        Number.isSafeInteger(byteLength) &&
        Number.isSafeInteger(omittedAssetCount);
      return isWhole ? { fileName, contentBase64, byteLength, omittedAssetCount } : undefined;
    },
  };
}

async function recordOrNothing<Answer extends object>(
  asking: Promise<Answer | undefined>,
): Promise<Answer | undefined> {
  const answer = await asking.catch(() => undefined);
  // `typeof` says "object" of null and of arrays too, so both have to be ruled out by name.
  return typeof answer === "object" && answer !== null && !Array.isArray(answer) ? answer : undefined;
}
