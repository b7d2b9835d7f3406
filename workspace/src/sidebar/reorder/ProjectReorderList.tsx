/*
 * Lets the user drag project groups into another order with the pointer and announces each stage
 * to screen readers. The last pointer position, together with the group that dnd-kit reports as
 * the target, is turned into a gap number. The drop line, the announcements and the final `onMove`
 * all work from that number, so they agree about where the project lands. Only the drag in
 * progress is held here: the new order has to come back from the caller through `groups`.
 */
import { Icon } from "@corvane/page/ui";
import {
  type Active,
  type CollisionDetection,
  closestCenter,
  DndContext,
  type DragMoveEvent,
  DragOverlay,
  type Over,
  PointerSensor,
  pointerWithin,
  useDraggable,
  useDroppable,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import { type ComponentProps, Fragment, type ReactNode, useEffect, useRef, useState } from "react";
import { isRealMove, type Point, resolveDropGap } from "./dropGap.ts";
import {
  announceAgain,
  REORDER_INSTRUCTIONS,
  type ReorderProgress,
  reorderAnnouncement,
} from "./reorderAnnouncements.ts";
import "./reorder.css";

export interface ReorderableProject {
  readonly projectId: string;
  readonly projectName: string;
}

/** For the button in a group's header by which it is dragged. */
export type ProjectDragHandle = Pick<ComponentProps<"button">, "ref" | "onPointerDown" | "aria-describedby">;

interface ProjectReorderListProps<Group extends ReorderableProject> {
  readonly groups: readonly Group[];
  readonly canReorder: boolean;
  readonly activeProjectId: string;
  readonly onMove: (projectId: string, visibleIds: readonly string[], gap: number) => void;
  /** Draws a group: its header and, when it is open, what is in it. */
  readonly children: (group: Group, handle: ProjectDragHandle) => ReactNode;
}

const START_DISTANCE_PX = 4;
const SETTLE = { duration: 150, easing: "ease" };
/** The outer fifths of the list scroll it up and down; it never scrolls sideways. */
const AUTO_SCROLL = { threshold: { x: 0, y: 0.2 } };

/**
 * Between two groups the pointer is in none of them, so the group with the nearest centre is
 * taken. That also names a group when the pointer is far outside the list; `resolveDropGap` turns
 * such a drop away by checking the pointer against the list's rectangle.
 */
const findGroup: CollisionDetection = (input) => {
  const underPointer = pointerWithin(input);
  return underPointer.length > 0 ? underPointer : closestCenter(input);
};

/** The project groups, which the user drags into another order by their headers. */
export function ProjectReorderList<Group extends ReorderableProject>(props: ProjectReorderListProps<Group>) {
  const { groups, canReorder, activeProjectId, onMove, children } = props;
  const list = useRef<HTMLDivElement>(null);
  const pointer = useLastPointer();
  // A ref, since counting must not cause a render. `announceAgain` only looks at whether the count
  // is odd or even.
  const announcementCount = useRef(0);
  // A press that moves less than this distance stays a click, so the same header button can be
  // clicked and dragged. With no keyboard sensor, dnd-kit doesn't react to the arrow keys.
  const sensors = useSensors(useSensor(PointerSensor, { activationConstraint: { distance: START_DISTANCE_PX } }));
  // Null while nothing is dragged. The width is measured once at the start and limits the overlay,
  // which is drawn outside the list and can't take its width from there.
  const [drag, setDrag] = useState<{ id: string; gap: number | null; width: number } | null>(null);
  const visibleIds = groups.map(({ projectId }) => projectId);
  const nameOf = (id: unknown) => groups.find(({ projectId }) => projectId === id)?.projectName || "Project";
  // The line appears only for a gap that changes the order. With four groups and the one at index
  // 1 dragged, gaps 1 and 2 show nothing, while 0, 3 and 4 do; 4 is drawn after the last group.
  const lineGap = drag && isRealMove(visibleIds, drag.id, drag.gap) ? drag.gap : null;

  // Gaps are counted in `visibleIds` with the dragged project still in its old place. The list
  // must be mounted, which it is whenever a drag event arrives.
  function gapOf({ active, over }: { active: Active; over: Over | null }): number | null {
    return resolveDropGap({
      visibleIds,
      draggedId: String(active.id),
      overId: over && String(over.id),
      pointer: pointer.current,
      list: list.current!.getBoundingClientRect(),
      group: over?.rect ?? null,
    });
  }
  // Every call raises the count, so two equal texts in a row still differ and are both read out.
  function announce(phase: ReorderProgress["phase"], active: Active, over: Over | null = null): string {
    announcementCount.current += 1;
    const text = reorderAnnouncement({
      phase,
      name: nameOf(active.id),
      over: over && { name: nameOf(over.id), index: visibleIds.indexOf(String(over.id)) },
      gap: phase === "over" || phase === "end" ? gapOf({ active, over }) : null,
    });
    return announceAgain(text, announcementCount.current);
  }
  const follow = (event: DragMoveEvent) => {
    const gap = gapOf(event);
    // Returning the same object when the gap is unchanged spares a render for most pointer moves.
    // A null state stays null, so a late event can't bring a finished drag back.
    setDrag((before) => before && (before.gap === gap ? before : { ...before, gap }));
  };

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={findGroup}
      autoScroll={AUTO_SCROLL}
      accessibility={{
        screenReaderInstructions: { draggable: REORDER_INSTRUCTIONS },
        announcements: {
          onDragStart: ({ active }) => announce("start", active),
          // dnd-kit calls this when the target group changes, not at each move of the pointer.
          onDragOver: ({ active, over }) => announce("over", active, over),
          onDragEnd: ({ active, over }) => announce("end", active, over),
          onDragCancel: ({ active }) => announce("cancel", active),
        },
      }}
      onDragStart={({ active }) => setDrag({ id: String(active.id), gap: null, width: list.current!.clientWidth })}
      onDragMove={follow}
      onDragOver={follow}
      onDragCancel={() => setDrag(null)}
      onDragEnd={(event) => {
        const id = String(event.active.id);
        // Worked out anew from the last pointer position instead of read from `drag`, whose value
        // belongs to the latest render.
        const gap = gapOf(event);
        setDrag(null);
        if (isRealMove(visibleIds, id, gap)) onMove(id, visibleIds, gap);
      }}
    >
      <div ref={list} className="project-groups">
        {groups.map((group, index) => (
          <Fragment key={group.projectId}>
            {lineGap === index && <ProjectDropLine />}
            <SortableProjectGroup
              projectId={group.projectId}
              isActive={group.projectId === activeProjectId}
              canReorder={canReorder}
            >
              {(handle) => children(group, handle)}
            </SortableProjectGroup>
          </Fragment>
        ))}
        {lineGap === groups.length && <ProjectDropLine />}
      </div>
      <DragOverlay dropAnimation={SETTLE}>
        {drag && (
          <div className="row project-drag-overlay" style={{ maxWidth: drag.width }}>
            <Icon name="folder" size={14} />
            <span className="cut">{nameOf(drag.id)}</span>
          </div>
        )}
      </DragOverlay>
    </DndContext>
  );
}

const ProjectDropLine = () => (
  <div className="project-drop-line" data-testid="studio-project-drop-line" aria-hidden="true" />
);

interface SortableProjectGroupProps {
  readonly projectId: string;
  readonly isActive: boolean;
  readonly canReorder: boolean;
  readonly children: (handle: ProjectDragHandle) => ReactNode;
}

/** The whole group takes a drop, its open body too; only the header's button drags it. */
function SortableProjectGroup({ projectId, isActive, canReorder, children }: SortableProjectGroupProps) {
  // Both hooks get the same id, so a dragged group can also be its own target. The gap is then the
  // one before or after it, which `isRealMove` refuses.
  const { setNodeRef: setDropArea } = useDroppable({ id: projectId, disabled: !canReorder });
  const { setNodeRef, setActivatorNodeRef, listeners, attributes, isDragging } = useDraggable({
    id: projectId,
    disabled: !canReorder,
  });
  return (
    <div
      ref={(group) => {
        // One element is both the drop area and the thing dragged, so each hook has to be given
        // it.
        setDropArea(group);
        setNodeRef(group);
      }}
      className="project-group"
      data-testid="studio-project-card"
      data-active={isActive}
      data-dragging={isDragging || undefined}
    >
      {children({
        ref: setActivatorNodeRef,
        ...listeners,
        "aria-describedby": canReorder ? attributes["aria-describedby"] : undefined,
      })}
    </div>
  );
}

/** Where the pointer was last, anywhere in the window. */
function useLastPointer() {
  // Null until the pointer first moves; `resolveDropGap` gives no gap in that case.
  const last = useRef<Point | null>(null);
  useEffect(() => {
    const onPointerMove = ({ clientX, clientY }: PointerEvent) => {
      last.current = { x: clientX, y: clientY };
    };
    // Capturing on the window runs before listeners on the document and below, so the position is
    // already current when they handle the same move, and none of them can stop it from arriving
    // here.
    window.addEventListener("pointermove", onPointerMove, { capture: true, passive: true });
    // The `capture` flag has to match the one used for adding, or the listener would stay.
    return () => window.removeEventListener("pointermove", onPointerMove, { capture: true });
  }, []);
  return last;
}
