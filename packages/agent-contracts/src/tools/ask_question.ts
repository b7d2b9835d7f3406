import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const askQuestionTool = defineTool({
  name: "ask_question",
  order: 230,
  strategy: "user-mediated",
  writes: "none",
  card: { kind: "custom", label: "Ask question", progress: "Asking question", layout: "singleton" },
  inputSchema: z.never(),
  description: "",
});
