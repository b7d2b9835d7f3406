/*
 * Wraps one card as a sortable item and hands its content a drag handle. The wrapper is the node
 * that the kit measures and shifts, while the handle is the one that starts a drag. Arrow keys on
 * the handle bypass the kit and report a step to the rack.
 */
import type { TrackEffectKind } from "@corvane/sound-catalog";
import { useSortable } from "@dnd-kit/sortable";
import type { KeyboardEvent, ReactNode } from "react";
import type { CardDragHandle } from "../cards/EffectCard.tsx";

interface EffectRackSortableItemProps {
  readonly id: TrackEffectKind;
  /** By so many places. */
  readonly onStep: (way: 1 | -1) => void;
  readonly children: (dragHandle: CardDragHandle) => ReactNode;
}

/** The place of a card in the rack. Only the card's handle moves it, since everything else on it is dragged too. */
export function EffectRackSortableItem({ id, onStep, children }: EffectRackSortableItemProps) {
  const sortable = useSortable({ id });
  // Neighbours shift by the transform while a card is dragged. The item itself stays as a faint
  // gap, for the rack draws the moving copy.
  const { transform, transition, isDragging } = sortable;

  // Put after the kit's listeners in the handle's props, so this one counts for keys.
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
    event.preventDefault();
    // Keeps the arrow key from handlers further up, which would otherwise act on the same press.
    event.stopPropagation();
    onStep(event.key === "ArrowLeft" ? -1 : 1);
  }
  return (
    <div
      ref={sortable.setNodeRef}
      className="rack-item"
      data-rack-effect-kind={id}
      style={{
        transform: transform ? `translate3d(${transform.x}px, ${transform.y}px, 0)` : undefined,
        transition,
        opacity: isDragging ? 0.35 : undefined,
      }}
    >
      {children({
        ref: sortable.setActivatorNodeRef,
        props: { ...sortable.attributes, ...sortable.listeners, onKeyDown },
      })}
    </div>
  );
}
