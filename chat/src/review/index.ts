export * from "./agentCards/agentCard.ts";
export * from "./agentCards/agentCardList.ts";
export * from "./agentCards/agentCardStatus.ts";
export * from "./agentCards/describeRunChanges.ts";
export * from "./agentCards/times.ts";
