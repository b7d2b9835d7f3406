/*
 * Renders the bar of controls over the piano roll: undo and redo, the tools, the grid, quantizing,
 * a summary of the selection and the View menu. Settings and their callbacks arrive as props,
 * while notes and note actions come through the data, which may be null. The bar measures its own
 * width and moves or drops controls that have no room. Quantizing is described once and then shown
 * either as a button or as an item of the Edit menu, so both behave alike.
 */
import "./toolbar.css";
import { Button, formatCommandTitle, Icon, IconButton } from "@corvane/page/ui";
import { useRef } from "react";
import { GRID_VALUES } from "../../../music/index.ts";
import { useMeasuredSize } from "../../../timeline/scroll/useMeasuredSize.ts";
import type { Notes } from "../../model/gestures/rollView.ts";
import { describeQuantize, type QuantizeAction } from "./quantizeAction.ts";
import { formatSelectionSummary, gridLabel } from "./selectionSummary.ts";
import { ToolbarMenu, type ToolbarMenuItem } from "./ToolbarMenu.tsx";
import type { PianoRollToolbarState } from "./usePianoRollToolbarState.ts";

/** What the piano roll tells while it is there. */
export interface PianoRollToolbarData {
  readonly notes: Notes;
  readonly selectedNotes: Notes;
  readonly onQuantize: (grid: number) => void;
  readonly onGridSizeChange: (beats: number) => void;
}

interface PianoRollToolbarProps extends PianoRollToolbarState {
  /**
   * While it is null the bar still works: the summary is gone, quantizing is blocked and choosing
   * a grid does nothing.
   */
  readonly data: PianoRollToolbarData | null;
  /** It keeps its place: otherwise the piano roll would be measured and drawn twice whenever a clip comes or goes. */
  readonly isHidden?: boolean;
}

/** From which width on something has room, in pixels. */
const ROOM = { history: 620, quantize: 520, summary: 800 };

/**
 * The width decides the layout. At 700 pixels undo, redo and quantize are buttons, but the summary
 * is missing. At 560 undo and redo move into the Edit menu, and at 500 quantize joins them there.
 * The limit for quantize has to stay below the one for history: the item is added inside the Edit
 * menu, which exists only under the history limit.
 */
export function PianoRollToolbar(props: PianoRollToolbarProps) {
  const { data, isHidden, quantization, activeTool, onToolChange, isInspectorVisible } = props;
  const bar = useRef<HTMLDivElement>(null);
  // Until it has been measured the bar counts as endlessly wide, so it first renders with
  // everything in place.
  const width = useMeasuredSize(bar)?.width ?? Number.POSITIVE_INFINITY;
  const inspectorTitle = `${isInspectorVisible ? "Hide" : "Show"} note inspector`;
  const quantize = describeQuantize(props);
  // False when there is no room and null when nothing is selected; either way the button is left
  // out.
  const summary = width >= ROOM.summary && formatSelectionSummary(data?.selectedNotes ?? [], quantization);
  // The tools are a choice of one, shown by the pressed state, so pressing the active tool again
  // just sets the same tool.
  const tool = (name: typeof activeTool, label: string, icon: "mouse-pointer-2" | "pencil") => (
    <Button
      variant="ghost"
      size="toolbar"
      icon={icon}
      aria-label={label}
      title={label}
      aria-pressed={activeTool === name}
      onClick={() => onToolChange(name)}
    >
      {label}
    </Button>
  );
  return (
    <div ref={bar} role="toolbar" aria-label="Piano roll" className="roll-tools" data-hidden={isHidden}>
      <IconButton
        icon="sliders-horizontal"
        size="toolbar"
        label={inspectorTitle}
        data-tools=""
        aria-pressed={isInspectorVisible}
        onClick={props.onToggleInspector}
      />
      {width >= ROOM.history ? (
        <HistoryButtons {...props} />
      ) : (
        <ToolbarMenu
          kind="action"
          label="Edit"
          items={[...historyItems(props), ...(width < ROOM.quantize ? [quantizeItem(quantize)] : [])]}
        >
          Edit
        </ToolbarMenu>
      )}
      <i className="vline" />
      {tool("select", "Select", "mouse-pointer-2")}
      {tool("pencil", "Draw", "pencil")}
      <i className="vline" />
      <ToolbarMenu
        kind="radio"
        label={`Grid ${gridLabel(quantization)}`}
        items={GRID_VALUES.map(({ label, value }) => ({
          label,
          checked: Math.abs(value - quantization) <= 1e-6,
          // The check mark above allows a difference of 1e-6, because grids such as thirds of a
          // beat can't be held exactly and might miss a plain comparison.
          onSelect: () => data?.onGridSizeChange(value),
        }))}
      >
        <span>
          Grid <b>{gridLabel(quantization)}</b>
        </span>
      </ToolbarMenu>
      {width >= ROOM.quantize && (
        <Button
          variant="ghost"
          size="toolbar"
          title={quantize.title}
          aria-description={quantize.title}
          aria-disabled={quantize.isBlocked}
          onClick={quantize.run}
        >
          {quantize.label}
        </Button>
      )}
      {summary && (
        <Button
          variant="ghost"
          size="toolbar"
          className="num label"
          title={summary.label}
          aria-label={summary.label}
          onClick={props.onOpenInspector}
        >
          {summary.text}
        </Button>
      )}
      <span className="grow" />
      <ViewMenu {...props} />
    </div>
  );
}

type HistoryProps = Pick<PianoRollToolbarState, "onUndo" | "onRedo" | "canUndo" | "canRedo">;

/**
 * Without both callbacks no buttons appear. The menu version keeps its items and disables them
 * instead, so the Edit menu doesn't change its length.
 */
function HistoryButtons({ onUndo, onRedo, canUndo, canRedo }: HistoryProps) {
  if (!onUndo || !onRedo) return null;
  const [undo, redo] = [formatCommandTitle("edit.undo"), formatCommandTitle("edit.redo")];
  return (
    <>
      <IconButton icon="undo-2" size="toolbar" label="Undo" title={undo} disabled={!canUndo} onClick={onUndo} />
      <IconButton icon="redo-2" size="toolbar" label="Redo" title={redo} disabled={!canRedo} onClick={onRedo} />
    </>
  );
}

/**
 * An item is disabled both when its callback is missing and when the history has nothing for the
 * shown notes.
 */
const historyItems = ({ onUndo, onRedo, canUndo, canRedo }: HistoryProps): readonly ToolbarMenuItem[] => [
  {
    label: "Undo",
    title: formatCommandTitle("edit.undo"),
    disabled: !onUndo || !canUndo,
    onSelect: () => onUndo?.(),
  },
  {
    label: "Redo",
    title: formatCommandTitle("edit.redo"),
    disabled: !onRedo || !canRedo,
    onSelect: () => onRedo?.(),
  },
];

/**
 * Passes on the blocked state rather than a disabled one, so that the tooltip with the reason can
 * still be reached by keyboard.
 */
const quantizeItem = ({ label, title, isBlocked, run }: QuantizeAction): ToolbarMenuItem => ({
  label,
  title,
  isBlocked,
  onSelect: run,
});

/**
 * Its items are switches, the menu's default kind, and the menu stays open so that several can be
 * set in one go. Items that can't be used say in their title what is needed first. Scale
 * highlighting can be switched even without a key; its title then tells that one is needed.
 */
function ViewMenu(props: PianoRollToolbarProps) {
  const { displayMode, canToggleDisplayMode, hasKey, canFold } = props;
  const isWholeTrack = displayMode === "track";
  const items: readonly ToolbarMenuItem[] = [
    { label: "Velocity lane", checked: props.isVelocityLaneVisible, onSelect: props.onToggleVelocityLane },
    {
      label: "Scale highlighting",
      checked: props.isScaleHighlightingEnabled,
      title: hasKey ? undefined : "Highlighting needs a key. Set one using the window bar Key control.",
      onSelect: props.onToggleScaleHighlighting,
    },
    { label: "Ghost notes", checked: props.ghostNotesEnabled, onSelect: props.onToggleGhostNotes },
    {
      label: "Fold to used pitches",
      checked: props.isFolded,
      disabled: !canFold,
      title: canFold ? undefined : "Fold needs at least one note in this clip",
      onSelect: props.onToggleFold,
    },
    { label: "Note inspector", checked: props.isInspectorVisible, onSelect: props.onToggleInspector },
    {
      label: "Whole track · read only",
      checked: isWholeTrack,
      disabled: !canToggleDisplayMode,
      title: canToggleDisplayMode
        ? "Show every note on the track as a read-only overview"
        : "Select a clip to change note scope",
      // The one switch that stands for two named modes: it asks for the mode that isn't shown now.
      onSelect: () => props.onDisplayModeChange(isWholeTrack ? "clip" : "track"),
    },
  ];
  // The eye on the button tells that notes are read-only even while the menu is closed.
  return (
    <ToolbarMenu
      label="View"
      keepsOpen
      items={items}
      title={isWholeTrack ? "Showing the whole track. Notes are read-only." : undefined}
    >
      {isWholeTrack && <Icon name="eye" size={14} />}
      <span>View</span>
    </ToolbarMenu>
  );
}
