import type { AppCommand, CommandId } from "@corvane/agent";
import { createCurrentValue } from "@corvane/page/store";

/** Takes the project at this place of the list in which a new agent's project is chosen. */
type AgentPickHandler = (index: number) => void;

const handlers = createCurrentValue<AgentPickHandler>();

/** While a list of projects is open, its first rows have shortcuts. Answers how to end that. */
export const registerAgentPickHandler = handlers.bind;

export const AGENT_PICK_COMMANDS = [
  "agent.pick-1",
  "agent.pick-2",
  "agent.pick-3",
  "agent.pick-4",
  "agent.pick-5",
] as const satisfies readonly CommandId[];

const behaviour = (index: number): Pick<AppCommand, "enabled" | "run"> => ({
  enabled: () => handlers.current() !== null,
  run: () => void handlers.current()?.(index),
});

export const agentPickBehaviours = Object.fromEntries(
  AGENT_PICK_COMMANDS.map((id, index) => [id, behaviour(index)]),
) as Readonly<Record<(typeof AGENT_PICK_COMMANDS)[number], Pick<AppCommand, "enabled" | "run">>>;
