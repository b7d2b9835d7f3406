import type { ProjectSession } from "../../appState/projectView.ts";
import { createEventChannel } from "../../store/eventChannel.ts";
import { type ChangeIntent, withoutSettledFields } from "./changeIntent.ts";
import type { AcceptedWorkingState } from "./projection/acceptedWorkingState.ts";

export type { ProjectSession };

/** What the page holds of the open project, from its opening to its closing. */
export interface ProjectSessionState {
  readonly session: ProjectSession;
  /** What the store accepted last; null until that is known. */
  readonly accepted: AcceptedWorkingState | null;
  /** Changes on their way to the store, the oldest first. */
  readonly intents: readonly ChangeIntent[];
  readonly rereadInFlight: Promise<void> | null;
  /** Another re-read was asked for while one was running. */
  readonly rereadAgain: boolean;
}

let current: ProjectSessionState | null = null;
const changed = createEventChannel<ProjectSession | null>("projectSession");

export const onProjectSessionChange = changed.on;

export function startProjectSession(projectId: string): ProjectSession {
  const session = newSession(projectId);
  current = { session, accepted: null, intents: [], rereadInFlight: null, rereadAgain: false };
  changed.emit(session);
  return session;
}

export function endProjectSession(session?: ProjectSession): void {
  if (!current || (session && !isCurrentProjectSession(session))) return;
  current = null;
  changed.emit(null);
}

export const currentProjectSession = (): ProjectSession | null => current?.session ?? null;

export const isCurrentProjectSession = ({ sessionId }: ProjectSession): boolean =>
  current?.session.sessionId === sessionId;

/**
 * The session that a change of the project belongs to. For another project than the open one it is detached: the
 * change is stored, and nothing on the page follows it.
 */
export function projectSessionFor(projectId: string, openProjectId: string): ProjectSession {
  if (current?.session.projectId === projectId) return current.session;
  return !current && openProjectId === projectId ? startProjectSession(projectId) : newSession(projectId);
}

export const sessionForProject = (projectId: string): ProjectSession | null =>
  current?.session.projectId === projectId ? current.session : null;

const newSession = (projectId: string): ProjectSession => ({ projectId, sessionId: crypto.randomUUID() });

export const currentSessionState = (session: ProjectSession): ProjectSessionState | null =>
  isCurrentProjectSession(session) ? current : null;

export const acceptedSessionState = (session: ProjectSession): AcceptedWorkingState | null =>
  currentSessionState(session)?.accepted ?? null;

export function setAcceptedSessionState(session: ProjectSession, accepted: AcceptedWorkingState): void {
  change(session, () => ({ accepted }));
}

export const pendingSessionIntents = (session: ProjectSession): readonly ChangeIntent[] =>
  currentSessionState(session)?.intents ?? [];

export function addSessionIntent(session: ProjectSession, intent: ChangeIntent): void {
  change(session, ({ intents }) => ({ intents: [...intents, intent] }));
}

export function removeSessionIntent(session: ProjectSession, requestKey: string): ChangeIntent | null {
  const intents = pendingSessionIntents(session);
  const removed = intents.find((intent) => intent.requestKey === requestKey);
  if (!removed) return null;
  change(session, () => ({ intents: intents.filter((intent) => intent !== removed) }));
  return removed;
}

/** Takes away the intent of a change that is stored now, and what it overrides of the older ones. */
export function retireAcceptedIntent(session: ProjectSession, requestKey: string): ChangeIntent | null {
  const intents = pendingSessionIntents(session);
  const index = intents.findIndex((intent) => intent.requestKey === requestKey);
  const accepted = intents[index];
  if (!accepted) return null;
  const older = intents
    .slice(0, index)
    .map((intent) => ({ ...intent, patch: withoutSettledFields(intent.patch, accepted.patch) }));
  change(session, () => ({ intents: [...older, ...intents.slice(index + 1)] }));
  return accepted;
}

export const sessionRereadInFlight = (session: ProjectSession): Promise<void> =>
  currentSessionState(session)?.rereadInFlight ?? Promise.resolve();

/** However often it is asked for while a pass runs, one more pass follows. */
export function runSessionReread(session: ProjectSession, pass: () => Promise<void>): Promise<void> {
  const state = currentSessionState(session);
  if (!state) return Promise.resolve();
  if (state.rereadInFlight) {
    change(session, () => ({ rereadAgain: true }));
    return state.rereadInFlight;
  }
  const running = runPasses(session, pass);
  change(session, () => ({ rereadInFlight: running }));
  return running;
}

async function runPasses(session: ProjectSession, pass: () => Promise<void>): Promise<void> {
  try {
    do {
      change(session, () => ({ rereadAgain: false }));
      await pass();
    } while (currentSessionState(session)?.rereadAgain);
  } finally {
    // At once with the last look at whether another pass is due: a request in between would be lost.
    change(session, () => ({ rereadInFlight: null }));
  }
}

function change(session: ProjectSession, next: (state: ProjectSessionState) => Partial<ProjectSessionState>): void {
  if (current && isCurrentProjectSession(session)) current = { ...current, ...next(current) };
}
