/*
 * Joins a chat, its project and its latest activity into the flat record that a card shows. Chat
 * records pass through `agentSummaryFromChat`, which settles missing fields as null;
 * `buildAgentCard` then adds the project and the activity, which is looked up by chat id.
 * `buildDraftAgentCard` needs a project alone, and `kind` tells the two sorts of card apart. The
 * functions are pure and keep nothing between calls.
 */
import type { AgentRunLifecycle } from "@corvane/agent";

export interface AgentProject {
  readonly id: string;
  readonly name: string;
  /** Times as ISO 8601 texts. */
  readonly openedAt?: string | null;
  readonly updatedAt?: string | null;
  readonly createdAt?: string | null;
  readonly key?: string | null;
  readonly scale?: string | null;
  readonly tempo?: number | null;
  readonly timeSignature?: string | null;
}

/** An agent is a chat of a project. */
export interface AgentSummary {
  readonly id: string;
  readonly projectId: string;
  readonly title: string | null;
  readonly createdAt: string | null;
  readonly pinned: boolean;
}

export interface AgentRunState {
  readonly runId: string;
  readonly lifecycle: AgentRunLifecycle;
  readonly needsApproval: boolean;
  readonly isAsking: boolean;
  readonly startedAt: string;
  readonly terminalAt: string | null;
}

export interface AgentActivity {
  readonly lastUserMessageAt: string | null;
  readonly lastUserMessageSnippet: string | null;
  readonly lastViewedAt: string | null;
  readonly latestRun: AgentRunState | null;
}

export type AgentActivityByChat = ReadonlyMap<string, AgentActivity>;

export interface AgentCard {
  readonly kind: "agent";
  readonly id: string;
  readonly projectId: string;
  readonly projectName: string;
  readonly title: string;
  readonly snippet: string | null;
  /**
   * The project's name and the snippet in one line, such as `"Song 0 · Fatter bass"`; just the
   * name when there is no snippet.
   */
  readonly line2: string;
  /**
   * When the user last wrote or, failing that, when the chat was made. The end of a run doesn't
   * move it.
   */
  readonly activityAt: string | null;
  readonly pinned: boolean;
  /** What music the project is: key, tempo and meter. */
  readonly identity: string | null;
  readonly latestRun: AgentRunState | null;
  readonly lastViewedAt: string | null;
}

/** Stands in a project that has no agent yet. */
export interface DraftAgentCard {
  readonly kind: "draft";
  readonly projectId: string;
  readonly projectName: string;
  readonly title: string;
  readonly line2: string;
}

export const DRAFT_TITLE = "New agent";
export const DRAFT_INVITATION = "Start a conversation";

interface ChatRecord {
  readonly id: string;
  readonly projectId: string;
  readonly title?: string | null;
  readonly createdAt?: string | null;
  readonly metadata?: Readonly<Record<string, unknown>> | null;
}

/**
 * Only a stored `true` pins a chat: `"true"` or 1 in the metadata, or no metadata at all, leaves
 * it unpinned.
 */
export const agentSummaryFromChat = ({ id, projectId, title, createdAt, metadata }: ChatRecord): AgentSummary => ({
  id,
  projectId,
  title: title ?? null,
  createdAt: createdAt ?? null,
  pinned: metadata?.pinned === true,
});

/**
 * A chat without activity still gets a card, with null for its run and its last view. A blank
 * title gives way to the last four characters of the id, so the id `"chat-12ab"` reads `"Chat
 * 12ab"`.
 */
export function buildAgentCard(agent: AgentSummary, project: AgentProject, activities: AgentActivityByChat): AgentCard {
  const activity = activities.get(agent.id);
  // Trimmed before the test, so that a snippet of mere spaces becomes null and leaves no dangling
  // separator in `line2`.
  const snippet = activity?.lastUserMessageSnippet?.trim() || null;
  return {
    kind: "agent",
    id: agent.id,
    projectId: project.id,
    projectName: project.name,
    title: agent.title?.trim() || `Chat ${agent.id.slice(-4)}`,
    snippet,
    line2: joinPhrases([project.name, snippet]),
    activityAt: activity?.lastUserMessageAt || agent.createdAt || null,
    pinned: agent.pinned,
    identity: joinPhrases([keyAndScale(project), tempoText(project), project.timeSignature?.trim()]) || null,
    latestRun: activity?.latestRun ?? null,
    lastViewedAt: activity?.lastViewedAt ?? null,
  };
}

export const buildDraftAgentCard = ({ id, name }: AgentProject): DraftAgentCard => ({
  kind: "draft",
  projectId: id,
  projectName: name,
  title: DRAFT_TITLE,
  line2: joinPhrases([name, DRAFT_INVITATION]),
});

/**
 * Null, undefined and empty phrases take no separator. When none is left the result is an empty
 * text, which a caller that needs null replaces with `||`.
 */
export const joinPhrases = (phrases: readonly (string | null | undefined)[]): string =>
  phrases.filter(Boolean).join(" · ");

/**
 * Either part may be missing or `"any"` in whatever case: key `"C"` with scale `"Any"` gives
 * `"C"`, and two of `"any"` give an empty text.
 */
const keyAndScale = ({ key, scale }: AgentProject): string =>
  [key, scale]
    .map((text) => text?.trim() ?? "")
    .filter((text) => text !== "" && text.toLowerCase() !== "any")
    .join(" ");

/**
 * `Number.isFinite` refuses null, undefined and NaN but keeps 0, which a test for truth would
 * drop.
 */
const tempoText = ({ tempo }: AgentProject): string => (Number.isFinite(tempo) ? String(tempo) : "");
