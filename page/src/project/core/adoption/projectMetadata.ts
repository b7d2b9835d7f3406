import type { ProjectMetadataRecord } from "@corvane/project-ops";
import { projectMetadataPublisher } from "../../../appState/projectMetadataPublisher.ts";
import {
  acceptedSessionState,
  isCurrentProjectSession,
  type ProjectSession,
  pendingSessionIntents,
} from "../projectSession.ts";

type Fields = Partial<ProjectMetadataRecord>;

/** Values of settings that are being moved: they are shown and heard, and not yet written. */
interface SettingDrafts {
  readonly sessionId: string;
  /** In the order in which the groups were begun. */
  readonly groups: ReadonlyMap<string, Fields>;
}

let drafts: SettingDrafts | null = null;
let published: { readonly sessionId: string; readonly record: ProjectMetadataRecord } | null = null;

/** The project's settings with the changes that are on their way. */
export function sessionMetadata(session: ProjectSession): ProjectMetadataRecord | null {
  const metadata = acceptedSessionState(session)?.metadata;
  if (!metadata) return null;
  return Object.assign({}, metadata, ...pendingSessionIntents(session).map(({ patch }) => patch.metadata));
}

export const settingDraftOf = ({ sessionId }: ProjectSession, group: string): Fields | undefined =>
  drafts?.sessionId === sessionId ? drafts.groups.get(group) : undefined;

/** Null takes the group away. Drafts of an earlier session go with it. */
export function setSettingDraft(session: ProjectSession, group: string, fields: Fields | null): void {
  const { sessionId } = session;
  const groups = new Map(drafts?.sessionId === sessionId ? drafts.groups : []);
  if (fields) groups.set(group, fields);
  else groups.delete(group);
  drafts = groups.size > 0 ? { sessionId, groups } : null;
  publishSessionMetadata(session);
}

/** Hands the settings on to the page, when any of them differs from what it was told last. */
export function publishSessionMetadata(session: ProjectSession): void {
  const metadata = isCurrentProjectSession(session) && sessionMetadata(session);
  if (!metadata) return;
  const { sessionId } = session;
  const staged = drafts?.sessionId === sessionId ? [...drafts.groups.values()] : [];
  const record: ProjectMetadataRecord = Object.assign({}, metadata, ...staged);
  const before = published?.sessionId === sessionId ? published.record : null;
  const isLoopSet = [...pendingSessionIntents(session).map(({ patch }) => patch.metadata), ...staged].some(
    (fields) => fields && LOOP_FIELDS.some((field) => fields[field] !== undefined),
  );
  if (before && !isLoopSet && hasSameFields(before, record)) return;
  published = { sessionId, record };
  // The transport may play another loop for the moment. It ends when somebody sets the project's, not with a new tempo.
  const keepsLoop = before !== null && !isLoopSet && LOOP_FIELDS.every((field) => before[field] === record[field]);
  projectMetadataPublisher.publishProjectMetadata(session.projectId, record, { keepsLoop });
}

/** A project without a loop of its own has one that follows from its meter. */
const LOOP_FIELDS = ["loopStart", "loopEnd", "loopEnabled", "timeSignature"] as const;

export function forgetPublishedMetadata(): void {
  published = null;
  projectMetadataPublisher.forgetProjectMetadata();
}

function hasSameFields(one: Fields, other: Fields): boolean {
  const keys = new Set([...Object.keys(one), ...Object.keys(other)]) as Set<keyof Fields>;
  return [...keys].every((key) => one[key] === other[key]);
}
