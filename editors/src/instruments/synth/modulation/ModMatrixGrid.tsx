/* biome-ignore-all lint/a11y/useSemanticElements: it scrolls below a header that stays, with cells that are dragged. */
/* biome-ignore-all lint/a11y/useFocusableInteractive: only the cells and the sources that can be chosen take the focus. */
import type { SynthModulationDiagnostics } from "@corvane/agent";
import {
  clampModDepth,
  MOD_MATRIX_SOURCES,
  ModMatrixCell,
  type ModMatrixRow,
  ModMeter,
  modMatrixRows,
  modRouteDepth,
  removeModRoute,
  revealRowOffset,
  setModRouteDepth,
  useLatest,
} from "@corvane/page/ui";
import {
  routeDependencyFixUpdate,
  routeDependencyIssues,
  type SynthModDestinationId,
  type SynthModSourceId,
  type SynthPatch,
  type SynthPatchUpdate,
} from "@corvane/sound-catalog";
import { type CSSProperties, memo, useLayoutEffect, useRef, useState } from "react";

interface ModMatrixGridProps {
  readonly patch: SynthPatch;
  readonly selectedSource: SynthModSourceId;
  /**
   * The target whose control was last touched. It is handed to `modMatrixRows` along with the
   * routes, and its row is scrolled into sight.
   */
  readonly touchedTarget: SynthModDestinationId | null;
  /** Its editor is under the pointer. */
  readonly highlightedSource: SynthModSourceId | null;
  /**
   * Changes often while sound plays. It feeds the meters in the headers and must not be passed to
   * `RouteCell`, whose memo it would defeat.
   */
  readonly modTelemetry: SynthModulationDiagnostics | null;
  readonly onPatchUpdate: (update: SynthPatchUpdate) => void;
  readonly onSelectSource: (source: SynthModSourceId) => void;
}

/**
 * The sources that have an editor beside the matrix. Their headers are buttons; the others are
 * plain text.
 */
const SELECTABLE: ReadonlySet<SynthModSourceId> = new Set(["lfo1", "lfo2", "env2", "env3"]);
/**
 * Sources whose meter runs to both sides of its middle. The meters of the targets are drawn that
 * way regardless of the source.
 */
const BIPOLAR: ReadonlySet<SynthModSourceId> = new Set(["lfo1", "lfo2", "keytrack", "pitchBend"]);
/**
 * Hands the number of sources to the stylesheet. Being a constant, it is the same object on each
 * render.
 */
const COLUMNS = { "--columns": MOD_MATRIX_SOURCES.length } as CSSProperties;

/** Where and how far each source of modulation reaches. */
export function ModMatrixGrid(props: ModMatrixGridProps) {
  const { patch, selectedSource, touchedTarget, modTelemetry, onSelectSource } = props;
  const { modMatrix } = patch;
  const grid = useRef<HTMLDivElement>(null);
  // Holds a source or a target, not both: each header replaces the whole object, and leaving a
  // header empties it.
  const [hovered, setHovered] = useState<{ source?: SynthModSourceId; target?: SynthModDestinationId }>({});
  const actions = useRouteActions(props);

  // Scrolls before the browser paints, so the list is not seen at its old place first. It runs
  // only when the touched target changes, so later patches and reports do not pull the list back
  // from where the user scrolled it.
  useLayoutEffect(() => {
    const row = touchedTarget && grid.current?.querySelector(`[data-target="${touchedTarget}"]`);
    if (!row) return;
    const list = grid.current!;
    // The offset is added to the present scroll position, so it is a distance and not a place.
    list.scrollTop += revealRowOffset(list.getBoundingClientRect(), row.getBoundingClientRect());
  }, [touchedTarget]);

  // A hovered header wins over the editor under the pointer. With a row header hovered, `source`
  // is undefined even if `highlightedSource` is set, so only the row and its routes light up.
  const headerHovered = hovered.source ?? hovered.target;
  const source = headerHovered ? hovered.source : (props.highlightedSource ?? undefined);
  const { target } = hovered;
  // A missing route has a depth of null. A depth of 0 still counts as a route, so this must not
  // become a test for truth.
  const isRouted = (from: SynthModSourceId | undefined, to: SynthModDestinationId | null | undefined) =>
    from !== undefined && to != null && modRouteDepth(modMatrix, from, to) !== null;
  // Lights the source itself and each source routed to the hovered target. If a target is fed by
  // lfo1 and env2, hovering its row lights both columns. A cell lights only if it holds a route on
  // the lit row or column.
  const isColumnLit = (id: SynthModSourceId) => id === source || isRouted(id, target);
  const isRowLit = (id: SynthModDestinationId | null) => id !== null && (id === target || isRouted(source, id));

  return (
    <div ref={grid} role="grid" aria-label="Modulation matrix" className="mod-matrix scroll" style={COLUMNS}>
      <div role="row" className="mod-matrix-head">
        <span role="columnheader">
          <span className="studio-unseen">Modulation matrix</span>
          Routing
        </span>
        {MOD_MATRIX_SOURCES.map(({ id, label, title }) => {
          // Undefined until the engine reports. Key tracking is divided by 4 for its meter, so a
          // reading of 2 shows as 0.5; the check for undefined keeps a missing reading from
          // turning into NaN.
          const value = modTelemetry?.sources[id];
          return (
            <span
              key={id}
              role="columnheader"
              title={title}
              data-highlighted={isColumnLit(id) || undefined}
              onPointerEnter={() => setHovered({ source: id })}
              onPointerLeave={() => setHovered({})}
            >
              {SELECTABLE.has(id) ? (
                <button type="button" aria-pressed={id === selectedSource} onClick={() => onSelectSource(id)}>
                  {label}
                </button>
              ) : (
                label
              )}
              <ModMeter
                value={id === "keytrack" && value !== undefined ? value / 4 : value}
                bipolar={BIPOLAR.has(id)}
              />
            </span>
          );
        })}
      </div>
      {modMatrixRows(modMatrix, touchedTarget).map((row) => (
        <div key={row.target ?? "touched"} role="row">
          <span
            role="rowheader"
            title={row.title}
            data-target={row.target ?? undefined}
            data-highlighted={isRowLit(row.target) || undefined}
            className={row.target ? undefined : "empty"}
            onPointerEnter={() => row.target && setHovered({ target: row.target })}
            onPointerLeave={() => setHovered({})}
          >
            <span className="cut">{row.label}</span>
            {row.target && <ModMeter value={modTelemetry?.targetAmounts[row.target]} bipolar />}
          </span>
          {MOD_MATRIX_SOURCES.map(({ id, title }) => (
            <RouteCell
              key={id}
              patch={patch}
              source={id}
              sourceLabel={title}
              target={row.target}
              targetLabel={row.title}
              isLit={
                isRouted(id, row.target) &&
                ((id === source && isRowLit(row.target)) || (row.target === target && isColumnLit(id)))
              }
              actions={actions}
            />
          ))}
        </div>
      ))}
    </div>
  );
}

/**
 * One object serves all cells and stays the same for the life of the grid, so passing it down does
 * not make them render.
 */
interface RouteActions {
  setDepth(source: SynthModSourceId, target: SynthModDestinationId, depth: number): void;
  clear(source: SynthModSourceId, target: SynthModDestinationId): void;
  update(update: SynthPatchUpdate): void;
}

/** Changes that follow each other before the patch has come back build on one another. */
function useRouteActions({ patch: { modMatrix }, onPatchUpdate }: ModMatrixGridProps): RouteActions {
  // The routes as this grid expects them to be, which may be ahead of the patch.
  const routes = useLatestRoutes(modMatrix);
  const update = useLatest(onPatchUpdate);
  // Made once by the state initializer. The methods read `routes` and `update` through refs at the
  // time of the call; closing over the props instead would leave them with the values of the first
  // render.
  const [actions] = useState<RouteActions>(() => ({
    setDepth(source, target, depth) {
      // Stored before the update is sent, so a second change in the same moment starts from this
      // one.
      routes.current = setModRouteDepth(routes.current, source, target, depth);
      // If the route is not there after the change, it was not taken up, and nothing is sent.
      if (modRouteDepth(routes.current, source, target) === null) return;
      // Sends this one route, not the whole matrix, with its depth clamped.
      update.current({ modMatrix: [{ source, target, depth: clampModDepth(depth) }] });
    },
    clear(source, target) {
      // Clearing an empty cell sends nothing. Neither does a second clear before the patch has
      // come back, since the first one has already taken the route out of the ref.
      if (modRouteDepth(routes.current, source, target) === null) return;
      routes.current = removeModRoute(routes.current, source, target);
      // The update names a single route, so a removal has to be stated with a flag; leaving the
      // route out would say nothing about it.
      update.current({ modMatrix: [{ source, target, remove: true }] });
    },
    update: (change) => update.current(change),
  }));
  return actions;
}

/**
 * The patch replaces the local routes only when `modMatrix` is a new value. A render caused by the
 * meters alone leaves changes that are still on their way in place; writing the ref on each render
 * would drop them.
 */
function useLatestRoutes(routes: SynthPatch["modMatrix"]) {
  const latest = useRef(routes);
  useLayoutEffect(() => {
    latest.current = routes;
  }, [routes]);
  return latest;
}

interface RouteCellProps {
  /**
   * The whole patch is needed to find what a route depends on, so a new patch draws every cell
   * again.
   */
  readonly patch: SynthPatch;
  readonly source: SynthModSourceId;
  readonly sourceLabel: string;
  /**
   * Null in the row that has no target. Its cells are disabled and their handlers do nothing.
   */
  readonly target: ModMatrixRow["target"];
  readonly targetLabel: string;
  readonly isLit: boolean;
  readonly actions: RouteActions;
}

/** There are more than a hundred, which must not be drawn anew each time the meters move. */
const RouteCell = memo(function RouteCell(props: RouteCellProps) {
  const { patch, source, sourceLabel, target, targetLabel, isLit, actions } = props;
  const depth = target && modRouteDepth(patch.modMatrix, source, target);
  // Only an existing route can have issues, and one with depth 0 is checked too. Resolving the
  // warning sends a single update built from the dependencies of all issues.
  const issues = target && depth !== null ? routeDependencyIssues(patch, { source, target, depth }) : [];
  // Equal texts are said once: "A", "A", "B" becomes "A and B". An empty list gives undefined, so
  // the cell gets no warning.
  const joined = (texts: readonly string[]) => (texts.length > 0 ? [...new Set(texts)].join(" and ") : undefined);
  return (
    <ModMatrixCell
      depth={depth}
      highlighted={isLit}
      disabled={target === null}
      sourceLabel={sourceLabel}
      targetLabel={targetLabel}
      warning={joined(issues.map(({ message }) => message))}
      warningAction={joined(issues.map(({ action }) => action))}
      onResolveWarning={() => actions.update(routeDependencyFixUpdate(issues.map(({ dependency }) => dependency)))}
      onChange={(next) => target && actions.setDepth(source, target, next)}
      onClear={() => target && actions.clear(source, target)}
    />
  );
});
