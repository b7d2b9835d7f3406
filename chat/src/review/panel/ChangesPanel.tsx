/*
 * Shows the agent's turns in the open project, the latest in full and earlier ones folded, with
 * buttons to undo a turn or revert a single group. `useChangeReview` supplies the turns and the
 * revert actions, and `Turns` derives from them the groups, colors and meters that its rows share.
 * A group's mutations are combined, given sound names and turned into a view only where
 * `GroupRows` is mounted. Playback goes through one `useAuditions` instance, whose keys are nested
 * by turn, group, clip and side, so that closing a part can stop what belongs to it.
 */
import "./changes.css";
import type { AgentMutationTurn } from "@corvane/agent";
import { selectedInstrumentLabel, useUserPresetLibrary } from "@corvane/editors/instruments";
import { keepEqual } from "@corvane/page/project/core";
import {
  getActiveTimeSignature,
  type ProjectView,
  toClipLocalNotes,
  useAppViewSelector,
  useProjectView,
} from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { Button, Icon, IconButton, Spinner } from "@corvane/page/ui";
import { useMemo, useState } from "react";
import { ForceRevertDialog } from "../../views/index.ts";
import { formatRelativeTime } from "../agentCards/times.ts";
import {
  type ChangeGroup,
  type EntityNames,
  groupMutationsByTrack,
  PROJECT_GROUP_KEY,
  turnTitle,
} from "../model/changeGroups.ts";
import { buildChangeGroupView } from "../model/changeGroupView.ts";
import { type PreviewSide, turnClipPreviews } from "../model/clipPreviews.ts";
import { combineGroupMutations } from "../model/combineGroupMutations.ts";
import { type ReceiptMeters, resolveReceiptMeters } from "../model/receiptMeters.ts";
import {
  deletedOfGroup,
  hasUnrevertableMutation,
  isTurnUndone,
  turnNumber,
  turnRevertReferences,
} from "../model/revertOptions.ts";
import { withSoundNames } from "../model/soundNames.ts";
import { ArrangementPreview } from "../previews/ArrangementPreview.tsx";
import { type ArrangementPreviewModel, arrangementPreviewFromClipPreviews } from "../previews/arrangementPreview.ts";
import {
  ARRANGEMENT_AUDITION_KEYS,
  arrangementAuditionLength,
  clipAuditionLength,
  laneAuditionNotes,
} from "../previews/audition.ts";
import { ChangeGroupRow } from "./ChangeGroupRow.tsx";
import { TurnPromptQuote } from "./TurnPromptQuote.tsx";
import { type Auditions, useAuditions } from "./useAuditions.ts";
import { type ChangeReview, useChangeReview } from "./useChangeReview.ts";
import { useKept } from "./useKept.ts";
import { useReviewLookups } from "./useReviewLookups.ts";

const AGENT_AT_WORK = "Your agent is still at work. What it has changed appears when it has finished.";

/** In beats, where neither the notes nor the clip say how long it is. */
const AUDITION_FALLBACK_BEATS = 4;

/** What the agent has changed in the open project, to see, to hear and to take back. */
export function ChangesPanel() {
  // The id serves as the React key as well, so a switch of project remounts the subtree and drops
  // its local state, such as which rows are open.
  const projectId = sessionStore.use.projectId();
  // Another project has other changes: nothing of this one may stay.
  return <ProjectChanges key={projectId} projectId={projectId} />;
}

function ProjectChanges({ projectId }: { readonly projectId: string | null }) {
  const review = useChangeReview(projectId);
  const { turns, isLoading, pendingForce } = review;
  // Turns already present stay on screen during a reload. The spinner needs an empty list that is
  // still loading, and the empty state needs one that has finished.
  return (
    <div className="changes scroll" aria-busy={isLoading}>
      {isLoading && turns.length === 0 && (
        <p className="changes-wait" role="status" aria-label="Loading changes">
          <Spinner size={16} />
        </p>
      )}
      {turns.length > 0 ? <Turns review={review} /> : !isLoading && <NoChanges review={review} />}
      {pendingForce && (
        <ForceRevertDialog
          entities={pendingForce.affectedEntities}
          onCancel={review.cancelForce}
          onForce={(remember) => void review.force(remember)}
        />
      )}
    </div>
  );
}

function NoChanges({ review: { error, isAgentAtWork } }: { readonly review: ChangeReview }) {
  // It isn't known that there are none.
  if (error) {
    return (
      <div className="empty">
        <p role="alert">{error}</p>
      </div>
    );
  }
  return (
    <div className="empty">
      <h2>No changes yet</h2>
      <p>Edits your agent makes to tracks, clips and settings appear here, ready to compare and undo.</p>
      {isAgentAtWork && <p>{AGENT_AT_WORK}</p>}
    </div>
  );
}

function Turns({ review }: { readonly review: ChangeReview }) {
  const { turns, error, revertNotice, isAgentAtWork } = review;
  // The turns come newest first; the walk through the meters and the numbering of turns rely on
  // the same order.
  const [latest, ...earlier] = turns;
  const auditions = useAuditions();
  const project = useProjectView();
  const meter = useAppViewSelector(getActiveTimeSignature);
  const lookups = useReviewLookups(project, turns);
  // Needs all turns, not just the latest: an older turn's meter may be known only through the
  // newer ones.
  const meters = useMemo(() => resolveReceiptMeters(turns, meter), [turns, meter]);
  const groupsByTurn = useMemo(
    () =>
      new Map(
        turns.map(({ assistantMessageId, mutations }) => [
          assistantMessageId,
          groupMutationsByTrack(mutations, lookups),
        ]),
      ),
    [turns, lookups],
  );
  // Tracks without a numeric color are left out, so a lookup gives undefined and the row goes
  // without a track style.
  const trackColorById = useMemo(
    () =>
      new Map(
        [...project.tracks.values()].flatMap(({ id, colorIndex }) =>
          typeof colorIndex === "number" ? [[id, colorIndex] as const] : [],
        ),
      ),
    [project.tracks],
  );
  const groupsOf = (turn: AgentMutationTurn) => groupsByTurn.get(turn.assistantMessageId) ?? [];
  const latestGroups = latest ? groupsOf(latest) : [];
  // The arrangement is worth a preview only if the latest turn touched more than one track.
  // Otherwise undefined goes in, since the hook itself has to run on every render.
  const preview = useArrangementModel(
    countChangedTracks(latestGroups) > 1 ? latest : undefined,
    meters,
    project,
    meter,
  );
  const [isPreviewShown, setPreviewShown] = useState(true);
  // Has to stay below the hooks, which React expects in the same order on each render.
  if (!latest) return null;

  const shared = { review, auditions, trackColorById, meters, names: lookups.names };
  // Who takes back what the agent does at this moment would hit the turn before.
  const latestReview = { ...review, isBusy: review.isBusy || review.hasNewerTurn };

  const togglePreview = () => {
    // Hiding the preview also removes its playback controls, so its audition is stopped first.
    if (isPreviewShown) auditions.stopWithin("arrangement:");
    setPreviewShown(!isPreviewShown);
  };
  const playArrangement = (side: PreviewSide) => {
    if (!preview) return;
    const { timeStart, timeEnd, beforeLanes, afterLanes } = preview;
    const [lanes, key] =
      side === "before" ? [beforeLanes, ARRANGEMENT_AUDITION_KEYS.old] : [afterLanes, ARRANGEMENT_AUDITION_KEYS.new];
    const notesByTrack = laneAuditionNotes(lanes, timeStart);
    // A side without notes starts nothing, for example "before" when the turn created all the
    // clips.
    if (Object.keys(notesByTrack).length === 0) return;
    const length = arrangementAuditionLength(lanes, timeStart, timeEnd, AUDITION_FALLBACK_BEATS);
    void auditions.toggle(key, notesByTrack, timeStart, length);
  };
  // The only group of the latest turn starts open, unless the arrangement preview is there.
  // `latestReview` follows the spread of `shared`, so it replaces the plain review in these rows
  // and blocks them while a newer turn exists.
  return (
    <div className="changes-column">
      <header className="changes-head">
        <div>
          <h2 className="grow">Latest turn</h2>
          <span className="label">{isTurnUndone(latest) ? "Undone" : formatTurnAge(latest.terminalAt)}</span>
          {preview && (
            <IconButton
              icon="eye"
              size="toolbar"
              label={`${isPreviewShown ? "Hide" : "Show"} arrangement preview`}
              aria-expanded={isPreviewShown}
              onClick={togglePreview}
            />
          )}
        </div>
        {isAgentAtWork && <p role="status">{AGENT_AT_WORK}</p>}
        {revertNotice && <p role="status">{revertNotice}</p>}
        {error && (
          <p role="alert" className="changes-error">
            {error}
          </p>
        )}
        {auditions.error && (
          <p role="alert" className="changes-error">
            {auditions.error}
          </p>
        )}
      </header>
      <TurnHeader turn={latest} groups={latestGroups} review={latestReview} />
      {preview && isPreviewShown && (
        <ArrangementPreview model={preview} auditionState={auditions.state} onPlayArrangement={playArrangement} />
      )}
      <section aria-label="Latest turn changes">
        <h3>Latest turn changes</h3>
        <GroupRows
          {...shared}
          review={latestReview}
          turn={latest}
          groups={latestGroups}
          isOpen={!preview && latestGroups.length === 1}
        />
      </section>
      {earlier.length > 0 && (
        <section aria-label="Earlier turns">
          <h3>Earlier turns</h3>
          {earlier.map((turn) => (
            <EarlierTurn
              key={turn.assistantMessageId}
              {...shared}
              turn={turn}
              groups={groupsOf(turn)}
              number={turnNumber(turns, turn.assistantMessageId)}
            />
          ))}
        </section>
      )}
    </div>
  );
}

/** Made anew only when something changes that it shows. */
function useArrangementModel(
  turn: AgentMutationTurn | undefined,
  meters: ReceiptMeters,
  { tracks, clips }: Pick<ProjectView, "tracks" | "clips">,
  timeSignature: string,
): ArrangementPreviewModel | null {
  const previews = useMemo(() => (turn ? turnClipPreviews([turn], meters) : []), [turn, meters]);
  // A new array on each render, reduced to the few fields the preview needs. The last memo depends
  // on what `useKept` returns for it, not on this array, which would defeat the memo.
  const places = previews.map(({ clipId, trackId }) => {
    const { startBeat = 0, contentOffsetBeats = 0, lengthBeats = null } = clips.get(clipId) ?? {};
    // A clip that the project no longer holds has no length here. It gets no clip entry, but its
    // track is still listed.
    return {
      track: [trackId, { colorIndex: tracks.get(trackId)?.colorIndex }] as const,
      clips: lengthBeats === null ? [] : [[clipId, { startBeat, contentOffsetBeats, lengthBeats }] as const],
    };
  });
  const kept = useKept(places, keepEqual);
  return useMemo(() => {
    // Several clips of one track repeat its entry; the map keeps one, and they all carry the same
    // color.
    const entities = {
      tracks: new Map(kept.map(({ track }) => track)),
      clips: new Map(kept.flatMap((place) => place.clips)),
    };
    return arrangementPreviewFromClipPreviews({ previews, entities, timeSignature });
  }, [previews, kept, timeSignature]);
}

/**
 * A track that occurs in several groups counts once, hence the set.
 */
const countChangedTracks = (groups: readonly ChangeGroup[]): number =>
  new Set(groups.flatMap(({ trackIds }) => trackIds)).size;

/** Empty for what is no time. */
export function formatTurnAge(terminalAt: number, now = Date.now()): string {
  const date = new Date(terminalAt);
  // The check comes first because `toISOString` throws on an invalid date.
  const age = Number.isNaN(date.getTime()) ? "" : formatRelativeTime(date.toISOString(), now);
  // The `&&` lets an empty age stay empty instead of becoming " ago".
  return age === "now" ? "just now" : age && `${age} ago`;
}

interface TurnProps {
  /**
   * The groups have to be those of this turn: the heading is counted from the groups, while the
   * undo button works on the turn's own mutations.
   */
  readonly turn: AgentMutationTurn;
  readonly groups: readonly ChangeGroup[];
  readonly review: ChangeReview;
}

function TurnHeader({ turn, groups, review }: TurnProps) {
  const count = countChangedTracks(groups);
  // Parts that don't apply are false and get filtered out. Two tracks and a project change read "2
  // tracks changed · project settings".
  const parts = [
    count > 0 && `${count} ${count === 1 ? "track" : "tracks"} changed`,
    groups.some(({ key }) => key === PROJECT_GROUP_KEY) && "project settings",
  ];
  const receiptReferences = turnRevertReferences([turn]);
  // One unsupported mutation blocks the undo of the whole turn, whereas in the rows it blocks only
  // the group that contains it.
  const isUnrevertable = hasUnrevertableMutation([turn]);
  return (
    <div className="turn-head">
      <div className="grow">
        <span>{parts.filter(Boolean).join(" · ")}</span>
        <TurnPromptQuote assistantMessageId={turn.assistantMessageId} />
        {isUnrevertable && (
          <small>Undo turn is unavailable because this turn includes a change that cannot be reverted.</small>
        )}
      </div>
      <Button
        disabled={review.isBusy || isUnrevertable || receiptReferences.length === 0}
        onClick={() => void review.revert({ receiptReferences, runId: turn.runId })}
      >
        Undo turn
      </Button>
    </div>
  );
}

interface GroupRowsProps extends TurnProps {
  readonly auditions: Auditions;
  readonly trackColorById: ReadonlyMap<string, number>;
  readonly meters: ReceiptMeters;
  readonly names: EntityNames;
  readonly isOpen?: boolean;
}

function GroupRows({ turn, groups, review, auditions, trackColorById, meters, names, isOpen }: GroupRowsProps) {
  const userPresets = useUserPresetLibrary().byId;
  // Here, since it reads all notes of the clips: most turns are closed.
  const views = useMemo(() => {
    // Looks up a user preset's name by id and hands it over with the id; for an id that isn't a
    // user preset, the name is undefined.
    const soundName = (selectedId: string) =>
      selectedInstrumentLabel({ selectedId, options: [], userPresetName: userPresets.get(selectedId)?.name });
    return groups.map(({ key, mutations }) => {
      // Mutations are stored oldest first, so the last one gives the meters in which the group's
      // final state is read.
      const lastMeters = meters.get(mutations.at(-1)?.receiptReference ?? "");
      const combined = combineGroupMutations(key, mutations, meters);
      // Ids are replaced after combining and before the view is built, so the view receives names
      // in place of sound ids.
      const changes = withSoundNames(combined.changes, soundName);
      return buildChangeGroupView({ ...combined, changes }, names, lastMeters);
    });
  }, [groups, meters, names, userPresets]);
  // Views and groups share their indexes because both come from the same array, which is what the
  // `!` below relies on.
  return groups.map((group, index) => {
    // Beginning with the message id lets a whole turn be stopped at once; the group key keeps rows
    // apart within it.
    const rowKey = `${turn.assistantMessageId}:${group.key}`;
    return (
      <ChangeGroupRow
        key={rowKey}
        group={group}
        deleted={deletedOfGroup(group, turn)}
        trackColorById={trackColorById}
        view={views[index]!}
        busy={review.isBusy}
        auditionKeyPrefix={rowKey}
        auditionState={auditions.state}
        defaultExpanded={isOpen}
        onCollapse={() => auditions.stopWithin(`${rowKey}:`)}
        onRevert={(receiptReferences) => void review.revert({ receiptReferences, runId: turn.runId })}
        onAudition={({ clipId, trackId, beforeLengthBeats, afterLengthBeats }, side, performed) => {
          const notes = toClipLocalNotes(performed);
          // The length belongs to the side being played. The notes go along with it, and the
          // fallback of 4 beats is there for when neither settles the length.
          const ownLength = side === "before" ? beforeLengthBeats : afterLengthBeats;
          const length = clipAuditionLength(notes, ownLength, AUDITION_FALLBACK_BEATS);
          const { startBeat } = performed.window;
          // The side ends the key, so before and after of one clip are separate auditions.
          void auditions.toggle(`${rowKey}:${clipId}:${side}`, { [trackId]: notes }, startBeat, length);
        }}
      />
    );
  });
}

function EarlierTurn({ number, ...props }: Omit<GroupRowsProps, "isOpen"> & { readonly number: number }) {
  const { turn, groups, auditions, names } = props;
  const [isExpanded, setExpanded] = useState(false);
  const toggle = () => {
    // The turn's id leads the keys of all its rows, so this one call covers every clip in it,
    // whichever row is open.
    if (isExpanded) auditions.stopWithin(`${turn.assistantMessageId}:`);
    setExpanded(!isExpanded);
  };
  // The body is mounted only while open, which puts off building the views until then. `isOpen`
  // isn't passed, so its rows start closed, and closing the turn discards which of them were open.
  return (
    <section aria-label={`Assistant turn ${number}`}>
      <button
        type="button"
        className="earlier-turn"
        data-undone={isTurnUndone(turn) || undefined}
        aria-expanded={isExpanded}
        onClick={toggle}
      >
        <Icon name={isExpanded ? "chevron-down" : "chevron-right"} size={14} />
        <span>Turn {number}</span>
        <span className="label cut grow">{turnTitle(groups, names)}</span>
        <span className="label">{isTurnUndone(turn) ? "Undone" : formatTurnAge(turn.terminalAt)}</span>
      </button>
      {isExpanded && (
        <>
          <TurnHeader {...props} />
          <GroupRows {...props} />
        </>
      )}
    </section>
  );
}
