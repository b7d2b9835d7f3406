/*
 * Shows one group of changes as a row that opens, with a button that reverts the group. The revert
 * statuses of its mutations decide the button's word, whether it can be pressed, and which
 * explanations appear in the body. Whether the row is open is its only state; the rest is derived
 * from the props on each render. The previews and fields are rendered only while the row is open.
 */
import type { RevertedEntity } from "@corvane/agent";
import { trackStyle } from "@corvane/page/theme";
import { Button, Icon } from "@corvane/page/ui";
import { useId, useState } from "react";
import type { ChangeGroup } from "../model/changeGroups.ts";
import type { ChangeGroupView } from "../model/changeGroupView.ts";
import { needsTurnUndo, revertibleReceiptReferences } from "../model/revertOptions.ts";
import type { AuditionState } from "../previews/audition.ts";
import { type AuditionClip, ClipNotePreviewList } from "./ClipNotePreviewList.tsx";
import { FieldGroupList } from "./FieldGroupList.tsx";

interface ChangeGroupRowProps {
  readonly group: ChangeGroup;
  /** What of it somebody has deleted since. */
  readonly deleted: readonly RevertedEntity[];
  readonly view: ChangeGroupView;
  /** A revert is on its way. */
  readonly busy: boolean;
  onRevert(receiptReferences: readonly string[]): void;
  readonly auditionKeyPrefix: string;
  readonly auditionState: AuditionState;
  readonly onAudition: AuditionClip;
  readonly trackColorById: ReadonlyMap<string, number>;
  /**
   * Read once, for the initial state; a later change of this prop neither opens nor closes the
   * row.
   */
  readonly defaultExpanded?: boolean;
  onCollapse?(): void;
}

const LATER_EDITS = "Later edits detected";

/** What one turn did to the same tracks: a line that opens, and the way back. */
export function ChangeGroupRow(props: ChangeGroupRowProps) {
  const { group, deleted, view, busy, onRevert, trackColorById, onCollapse } = props;
  const [isExpanded, setExpanded] = useState(props.defaultExpanded ?? false);
  const bodyId = useId();
  const { title, trackId, trackIds, mutations } = group;
  const statuses = new Set(mutations.map(({ revertStatus }) => revertStatus));
  const isReverted = mutations.every(({ revertStatus }) => revertStatus === "reverted");
  const isUnrevertable = statuses.has("unsupported");
  // An unsupported mutation takes precedence, so the hint to undo the turn doesn't stand beside
  // the message that nothing can be reverted.
  const needsTurn = !isUnrevertable && needsTurnUndo(mutations);
  const isConflicted = statuses.has("conflict");
  // Holds the available and the conflicting receipts. A conflict therefore leaves the button
  // enabled, while an empty list disables it.
  const receipts = revertibleReceiptReferences(mutations);
  const deletedIds = new Set(deleted.map(({ entityId }) => entityId));
  // `every` is true for an empty list, so without the length check a group that has no tracks
  // would count as deleted.
  const isDeleted = trackIds.length > 0 && trackIds.every((id) => deletedIds.has(id));
  // "Deleted" needs both: all mutations reverted and all tracks gone. A group that isn't reverted
  // yet keeps "Revert", even if its tracks are deleted.
  const revertWord = !isReverted ? "Revert" : isDeleted ? "Deleted" : "Reverted";
  const deletedNames = deleted.map(({ deletedName }) => deletedName || "Automation").join(", ");
  // Names are given only when part of the group is gone; an entity without a name appears as
  // "Automation".
  const deletedPhrase = isDeleted ? "Deleted since" : `Deleted since: ${deletedNames}`;
  const summary = deleted.length > 0 ? [deletedPhrase, ...view.summary] : view.summary;
  // Compared with undefined further down, because 0 is a color index too.
  const colorIndex = trackId === null ? undefined : trackColorById.get(trackId);

  const toggle = () => {
    // Called only on closing, which lets the owner stop what the row was playing.
    if (isExpanded) onCollapse?.();
    setExpanded(!isExpanded);
  };
  return (
    <article className="change-group" style={colorIndex === undefined ? undefined : trackStyle(colorIndex)}>
      <header data-pinned={isExpanded || isConflicted || isReverted || undefined}>
        <button type="button" aria-expanded={isExpanded} aria-controls={bodyId} onClick={toggle}>
          <Icon name={view.hasMidi ? "music" : "sliders-horizontal"} />
          <span className="grow">
            <span className="cut">{title}</span>
            <Summary phrases={summary} isWarning={isConflicted && !isExpanded} />
          </span>
          <Icon name={isExpanded ? "chevron-down" : "chevron-right"} size={14} />
        </button>
        <Button
          variant="ghost"
          aria-label={`${revertWord} ${title}`}
          disabled={busy || isUnrevertable || needsTurn || receipts.length === 0 || isReverted}
          onClick={() => onRevert(receipts)}
        >
          {revertWord}
        </Button>
      </header>
      {isExpanded && (
        <div id={bodyId} className="change-group-body">
          {isConflicted && <p>{LATER_EDITS}</p>}
          {isUnrevertable && <p>This change cannot be reverted.</p>}
          {needsTurn && <p>Undo the turn to revert this change.</p>}
          <ClipNotePreviewList {...props} previews={view.clipPreviews} />
          <FieldGroupList fieldGroups={view.fieldGroups} parentTitle={title} />
        </div>
      )}
    </article>
  );
}

function Summary({ phrases, isWarning }: { readonly phrases: readonly string[]; readonly isWarning: boolean }) {
  const text = phrases.join(" · ");
  if (!text && !isWarning) return null;
  return (
    <small className="cut" title={text}>
      {isWarning && `${LATER_EDITS} · `}
      {text.split(/(?<=^| )([+−]\d+)(?= |$)/).map((part, index) => {
        // `split` keeps the captured counts, and they land on the odd indexes: "+3 −1 notes"
        // becomes "", "+3", " ", "−1", " notes". The pattern expects the true minus sign, not a
        // hyphen, so whoever writes the phrases has to use it.
        if (index % 2 === 0) return part;
        return (
          <span key={part} className={part.startsWith("+") ? "added" : "removed"}>
            {part}
          </span>
        );
      })}
    </small>
  );
}
