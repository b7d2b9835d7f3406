/*
 * Defines the tool with which the model puts questions to the creator. Calls are user-mediated, so
 * they wait for the user, and the tool itself writes nothing. The input schema sets the limits
 * that are enforced, while the description tells the model when a question is worth asking.
 */
import { askQuestionInputSchema } from "../conversation/questions.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * defineTool returns the object unchanged but keeps its literal types. The last line of the
 * description takes the name from TOOL, so renaming the tool would surface there as a type error.
 */
export const askQuestionTool = defineTool({
  name: "ask_question",
  order: 230,
  strategy: "user-mediated",
  writes: "none",
  card: { kind: "custom", label: "Ask question", progress: "Asking question", layout: "singleton" },
  inputSchema: askQuestionInputSchema,
  description: [
    "Ask one to three questions about the creator's intent when a consequential fork remains. The studio always adds an Other path of its own and returns the answers in order before the run continues.",
    "Inspect the project first when its state may settle the question.",
    "Ask only when the creator's taste materially changes the result, when materially different readings remain after inspection, or when a consequential fork has no safe default.",
    "Do not ask when the current context, an inspection or an earlier answer of the creator settles it, or when a coherent default that can be undone suffices.",
    "Never write Other or free-text choices; the studio owns that path.",
    "The creator sees your choices as A, B, C and D, in their order, and may answer with a letter alone. Where that could as well be a note or a key, ask which is meant.",
    `Prefer a single short question. Make exactly one ${TOOL.ask_question} call, with no other tool calls beside it.`,
  ].join("\n"),
});
