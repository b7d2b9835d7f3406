import { pageLogger } from "@corvane/page/log";
import type { WorkingGeneration } from "@corvane/project-ops";
import { failureToolResult } from "../results/inspectResult.ts";
import type { ToolResultEnvelope, ToolWarning } from "../results/toolResultEnvelope.ts";
import { checkInspectToolGeneration, type InspectBegin, type InspectToolContext } from "./inspectCall.ts";

interface PortRead<Read> {
  readonly read: () => Promise<Read>;
  /** The project's state that the read tells of, if it says. */
  readonly observed?: (read: Read) => WorkingGeneration;
  readonly answer: (read: Read) => ToolResultEnvelope;
  /** For the log and for the agent, when the read fails. */
  readonly tag: string;
  readonly failure: string;
  readonly failureWarnings?: readonly ToolWarning[];
}

/** For tools that have to wait for what they tell: the answer holds for one state of the project, or is none. */
export async function inspectAfterRead<Read>(
  begin: InspectBegin,
  context: InspectToolContext,
  { read, observed, answer, tag, failure, failureWarnings }: PortRead<Read>,
): Promise<ToolResultEnvelope> {
  try {
    const found = await read();
    const generation = checkInspectToolGeneration(begin, context, observed?.(found));
    return generation.ok ? answer(found) : generation.result;
  } catch (error) {
    pageLogger.error(`[${tag}]`, failure, error);
    const toolError = { code: "PORT_READ_FAILED", message: failure, retryable: true };
    return failureToolResult(toolError, begin.envelopeBase, { warnings: failureWarnings });
  }
}
