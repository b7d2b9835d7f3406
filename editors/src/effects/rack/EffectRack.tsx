/*
 * Lays out a track's instrument and effect cards in a row and handles adding, removing and
 * reordering them. Each change is built as an update from the insert order and sent through
 * applyEffects; the new cards then come back by the props. Much of the rest is about focus and
 * speech: the handlers render at once where they need the changed page, then put the focus where
 * work goes on. While a card is dragged, the shown order is frozen, but the drop is worked out on
 * the current one.
 */
import "./rack.css";
import { isGoingByTab } from "@corvane/page/keyboard";
import { useAutomationLanes, useTrack } from "@corvane/page/project/read";
import { useUserSetting } from "@corvane/page/settings";
import { getEffectColors, trackStyle, useAgentTheme } from "@corvane/page/theme";
import { Icon, ThemedPortal } from "@corvane/page/ui";
import {
  EFFECT_KIND_LABELS,
  enabledTrackEffectKinds,
  type TrackEffectKind,
  type TrackEffectParams,
  type TrackEffectsUpdate,
} from "@corvane/sound-catalog";
import {
  type Announcements,
  DndContext,
  type DragEndEvent,
  DragOverlay,
  PointerSensor,
  type UniqueIdentifier,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import { horizontalListSortingStrategy, SortableContext } from "@dnd-kit/sortable";
import { useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { saveRecordedLanes } from "../../automation/index.ts";
import { AddEffectDialog } from "../adding/AddEffectDialog.tsx";
import type { AddEffectOption } from "../adding/addEffectOptions.ts";
import { movesPart } from "../automationBinding/useRackAutomationBinding.ts";
import { RemoveEffectConfirm } from "../cards/RemoveEffectConfirm.tsx";
import { EffectRackSortableItem } from "./EffectRackSortableItem.tsx";
import { InstrumentColumn, type InstrumentColumnProps } from "./InstrumentColumn.tsx";
import { type EffectRemoval, RackCard } from "./RackCard.tsx";
import { buildAddEffectUpdate, buildRemoveEffectUpdate, neighbourInRack, reorderedInserts } from "./rackUpdates.ts";

/** Below it, a press on a card's handle is a click. */
const DRAG_START = { activationConstraint: { distance: 6 } };

interface EffectRackProps extends InstrumentColumnProps {
  readonly effects: TrackEffectParams;
  readonly applyEffects: (update: TrackEffectsUpdate) => void;
  /** Such a track has no instrument. */
  readonly audioTrack?: boolean;
}

/** The kit would promise other keys, but Space belongs to the transport. */
const INSTRUCTIONS = { draggable: "Drag with the pointer to reorder, or press the left or right arrow key." };

/** A track's instrument and its effects, in the order in which the sound goes through them. */
export function EffectRack({ effects, applyEffects, audioTrack = false, ...instrument }: EffectRackProps) {
  const { trackId, insertOrder, deviceKind } = instrument;
  // A track that cannot be found gets the colours of index 0.
  const colorIndex = useTrack(trackId)?.colorIndex ?? 0;
  const lanes = useAutomationLanes(trackId);
  const effectAccents = useEffectAccents(colorIndex);
  const [isAdding, setAdding] = useState(false);
  // Holds the effect that the question is about; null means that no question is open.
  const [removal, setRemoval] = useState<EffectRemoval | null>(null);
  // Text for the status element below, filled by steps with the arrow keys. The drag kit speaks
  // for itself through the announcements.
  const [steppedTo, setSteppedTo] = useState("");
  /** The cards stay as they were then: those that others add or remove would bring another one under the hand. */
  const [drag, setDrag] = useState<{ readonly kind: TrackEffectKind; readonly order: TrackEffectKind[] } | null>(null);
  const section = useRef<HTMLElement>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  const sensors = useSensors(useSensor(PointerSensor, DRAG_START));
  // Can be shorter than the insert order: the spectrum, for one, has a place there but no card.
  // Places that are told to the user count the cards.
  const visibleOrder = drag?.order ?? enabledTrackEffectKinds(insertOrder);
  const isEmpty = visibleOrder.length === 0;
  // Shared by the cards in the row and the copy under the pointer. The copy gets no drag handle
  // and no remove callback on top.
  const card = { trackId, effects, insertOrder, deviceKind, applyEffects, effectAccents };

  /** For those who hear the rack: where a card would be dropped, or stays. */
  const tellPlace = (kind: UniqueIdentifier, at: UniqueIdentifier = kind) =>
    `${EFFECT_KIND_LABELS[kind as TrackEffectKind]}, effect ${visibleOrder.indexOf(at as TrackEffectKind) + 1} of ${visibleOrder.length}.`;
  // If the card is over nothing, the id is undefined and the default makes it tell its own place.
  // Chorus held over the first of three cards gives "Chorus, effect 1 of 3."
  const announcements: Announcements = {
    onDragStart: ({ active }) => `Picked up ${tellPlace(active.id)}`,
    onDragOver: ({ active, over }) => tellPlace(active.id, over?.id),
    onDragEnd: ({ active, over }) => `Dropped ${tellPlace(active.id, over?.id)}`,
    onDragCancel: ({ active }) => `Cancelled. ${tellPlace(active.id)}`,
  };

  // Without a kind, the selector asks for "undefined", which fits no card, so callers get nothing
  // and can fall back.
  const cardOf = (kind: TrackEffectKind | undefined) =>
    section.current?.querySelector(`[data-rack-effect-kind="${kind}"]`);

  // The frozen order is given up first, also when the card was dropped over nothing and no update
  // follows.
  function drop({ active, over }: DragEndEvent) {
    setDrag(null);
    // Works by the two names on the order as it is now. If delay is dropped on eq and chorus has
    // come to the front meanwhile, the result is chorus, filter, delay, eq.
    const reordered = over && reorderedInserts(insertOrder, active.id, over.id);
    if (reordered) applyEffects({ insertOrder: reordered });
  }
  function step(kind: TrackEffectKind, way: 1 | -1) {
    // One step beyond either end reads outside the array and gives undefined, so the first card
    // cannot go left nor the last one right.
    const neighbour = visibleOrder[visibleOrder.indexOf(kind) + way];
    const reordered = neighbour && reorderedInserts(insertOrder, kind, neighbour);
    if (!reordered) return;
    // Told from the order before the change: the place that the neighbour holds now is the one the
    // card takes. In chorus, eq, limiter, a step of eq to the left says "EQ, effect 1 of 3."
    setSteppedTo(tellPlace(kind, neighbour));
    // Renders the change before the next line looks for the handle; a later render would move the
    // card after it was focused.
    flushSync(() => applyEffects({ insertOrder: reordered }));
    // A card that is put elsewhere on the page loses the focus.
    cardOf(kind)?.querySelector<HTMLElement>(".drag-handle")?.focus();
  }
  function closeAdding() {
    // The focus moves while the dialog is still there. It does not scroll, since adding decides by
    // itself what to bring into sight, and it shows a ring just for those who go by Tab.
    addButton.current?.focus({ preventScroll: true, focusVisible: isGoingByTab() });
    setAdding(false);
  }
  function add(option: AddEffectOption) {
    // Without an update nothing is applied, but the dialog closes all the same.
    const update = buildAddEffectUpdate(option, insertOrder);
    // The new card has to be on the page before anything is scrolled, or the positions would be
    // the old ones.
    if (update) flushSync(() => applyEffects(update));
    closeAdding();
    // A new card pushes the button beyond the edge, and lies there itself for the most part.
    const shown = insertOrder.includes(option.key) ? cardOf(option.key) : addButton.current;
    // The order tested here is still the one from before the edit. An effect that was already in
    // it is shown by its own card; for a new one the button, which now follows the card, is
    // scrolled to.
    shown?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }
  // The steps depend on their order: the question closes, the focus moves on, recorded lanes are
  // saved, and then the effect goes.
  function remove({ kind }: EffectRemoval) {
    // The question hands the focus back first: from a card that was clicked, the keys stay the studio's.
    flushSync(() => setRemoval(null));
    // Looked up while the removed card still has its place, since the neighbour is found from
    // that.
    const neighbour = cardOf(neighbourInRack(kind, visibleOrder));
    // With no card beside it, the button for adding takes the focus.
    const next = neighbour?.querySelector<HTMLElement>("[data-rack-effect-focus]") ?? addButton.current;
    next?.focus({ preventScroll: true, focusVisible: isGoingByTab() });
    // Must come before the removal, so that undoing the removal brings the recorded automation
    // back too. A lane may name its effect by its place, which is why the order from before is
    // handed over.
    saveRecordedLanes((lane) => lane.trackId === trackId && movesPart(lane, kind, insertOrder));
    applyEffects(buildRemoveEffectUpdate(kind, insertOrder));
  }

  return (
    <section ref={section} className="rack scroll" aria-label="Devices" style={trackStyle(colorIndex)}>
      <div className="rack-row">
        {!audioTrack && <InstrumentColumn {...instrument} />}
        <DndContext
          sensors={sensors}
          accessibility={{ screenReaderInstructions: INSTRUCTIONS, announcements }}
          onDragStart={({ active }) => setDrag({ kind: active.id as TrackEffectKind, order: visibleOrder })}
          onDragEnd={drop}
          onDragCancel={() => setDrag(null)}
        >
          <SortableContext items={visibleOrder} strategy={horizontalListSortingStrategy}>
            {visibleOrder.map((kind) => (
              <EffectRackSortableItem key={kind} id={kind} onStep={(way) => step(kind, way)}>
                {(dragHandle) => <RackCard {...card} kind={kind} onRemove={setRemoval} dragHandle={dragHandle} />}
              </EffectRackSortableItem>
            ))}
          </SortableContext>
          <ThemedPortal>
            <DragOverlay dropAnimation={null} className="dragged-card">
              {drag && <RackCard {...card} kind={drag.kind} />}
            </DragOverlay>
          </ThemedPortal>
        </DndContext>
        <span role="status" className="studio-unseen">
          {steppedTo}
        </span>
        <button
          ref={addButton}
          type="button"
          aria-haspopup="dialog"
          aria-expanded={isAdding}
          className={["add-effect-button", isEmpty && "alone", audioTrack && "audio"].filter(Boolean).join(" ")}
          onClick={() => setAdding(true)}
        >
          <Icon name="plus" />
          Add effect
          {audioTrack && isEmpty && <small>Empty rack — add an insert</small>}
        </button>
      </div>
      {isAdding && (
        <AddEffectDialog insertOrder={insertOrder} effectAccents={effectAccents} onClose={closeAdding} onSelect={add} />
      )}
      {removal && (
        <RemoveEffectConfirm
          effectTitle={removal.title}
          isAutomated={lanes.some((lane) => movesPart(lane, removal.kind, insertOrder))}
          onConfirm={() => remove(removal)}
          onCancel={() => setRemoval(null)}
        />
      )}
    </section>
  );
}

/**
 * The theme's id is not passed on to the colours, but stands among the dependencies so that a
 * change of theme works them out again.
 */
function useEffectAccents(colorIndex: number) {
  const { base, effectiveThemeId } = useAgentTheme();
  const mode = useUserSetting("effect_color_mode");
  const custom = useUserSetting("effect_color_custom");
  return useMemo(
    () => getEffectColors(colorIndex, { mode, custom, base }),
    [colorIndex, mode, custom, base, effectiveThemeId],
  );
}
