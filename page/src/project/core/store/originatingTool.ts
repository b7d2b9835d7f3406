import type { OperationMetadata } from "@corvane/agent";

/** The agent's tool and its action that made a change. */
export interface OriginatingTool {
  readonly originatingTool?: string;
  readonly originatingAction?: string;
}

const TOOL_KEY = "__originatingTool";
const ACTION_KEY = "__originatingAction";

/** Absent when no tool is named: such a change is the user's own. */
export function originatingToolMetadata({
  originatingTool,
  originatingAction,
}: OriginatingTool): OperationMetadata | undefined {
  if (!originatingTool && !originatingAction) return undefined;
  return {
    ...(originatingTool && { [TOOL_KEY]: originatingTool }),
    ...(originatingAction && { [ACTION_KEY]: originatingAction }),
  };
}

export function readOriginatingTool(metadata: OperationMetadata | undefined): OriginatingTool {
  const [originatingTool, originatingAction] = [metadata?.[TOOL_KEY], metadata?.[ACTION_KEY]].map((value) =>
    typeof value === "string" ? value.trim() : "",
  );
  return { ...(originatingTool && { originatingTool }), ...(originatingAction && { originatingAction }) };
}
