export {
  type AgentActivityByChat,
  type AgentCard,
  type AgentProject,
  type AgentSummary,
  agentSummaryFromChat,
  buildAgentCard,
  type DraftAgentCard,
  joinPhrases,
} from "./agentCards/agentCard.ts";
export {
  type AgentCardList,
  buildAgentCardList,
  includesQuery,
  orderProjects,
  type ProjectAgentGroup,
  sortAgentsByActivity,
  sortProjectsByRecency,
} from "./agentCards/agentCardList.ts";
export { type AgentCardStatus, agentCardStatus, isChatRunUnread } from "./agentCards/agentCardStatus.ts";
export { describeRunChanges } from "./agentCards/describeRunChanges.ts";
export { formatRelativeTime } from "./agentCards/times.ts";
export { RightPanel } from "./panel/RightPanel.tsx";
