export { agentTransport } from "./ports/agentTransport.ts";
export type { PendingQuestion, QuestionAnswer } from "./questions/pendingQuestion.ts";
