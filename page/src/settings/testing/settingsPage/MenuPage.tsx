/*
 * Renders a sample inspector beside two labelled areas that open the workspace context menu on a
 * right-click. A right-click hands the area's id, the pointer position and a payload to
 * `openMenu`, and the builder registered for "tracks" turns the payload into a titled list of
 * entries. Entries with a callback write a word into local state, which the output element shows.
 * A window event adds one more entry while the areas are mounted. The inspector's buttons do
 * nothing, and of its values only the grid lives in state.
 */
import { useEffect, useMemo, useState } from "react";
import { type ContextArea, shellStore } from "../../../appState/shellSlice.ts";
import { trackColorRgba } from "../../../theme/trackColors.ts";
import {
  type ContextMenuArea,
  type ContextMenuBuilder,
  useContextMenuArea,
  useWorkspaceContextMenu,
} from "../../../ui/menu/contextMenu/index.ts";
import { InspectorPanel, InspectorPanelHeader, InspectorStatusNote } from "../../../ui/panels/index.ts";
import {
  InspectorActionButton,
  InspectorField,
  InspectorHeaderAction,
  InspectorSection,
  InspectorSelectField,
} from "../../../ui/values/index.ts";

export function MenuPage() {
  return (
    <div className="areas">
      <Inspector />
      <Areas />
    </div>
  );
}

function Areas() {
  const { openMenu } = useWorkspaceContextMenu();
  const [chosen, setChosen] = useState("");
  // Goes from false to true and not back, so the extra entry stays until the component unmounts.
  const [hasMore, setMore] = useState(false);
  useEffect(() => {
    // Add and remove must get the same function object, because `removeEventListener` matches by
    // identity.
    const addRow = () => setMore(true);
    window.addEventListener("more-tracks", addRow);
    return () => window.removeEventListener("more-tracks", addRow);
  }, []);
  // The builder closes over `hasMore`, so it has to be made anew when that changes; otherwise the
  // list would lack the added entry. Between such changes the memo keeps one identity for the
  // registration below.
  const buildTracks = useMemo(
    (): ContextMenuBuilder =>
      ({ payload }) => [
        {
          id: "tracks",
          title: String(payload),
          items: [
            ...(hasMore ? [{ id: "tracks-new-audio", label: "New audio track" }] : []),
            { id: "tracks-new-midi", label: "New MIDI track", onSelect: () => setChosen("new") },
            { id: "tracks-rename", label: "Rename", onSelect: () => setChosen("rename") },
            {
              id: "tracks-color",
              label: "Color",
              submenu: Array.from({ length: 8 }, (_, index) => ({
                id: `color-${index}`,
                label: `Color ${index + 1}`,
                checked: index === 2,
                swatchColor: trackColorRgba(index),
                // Ids count from 0 and labels from 1: index 2 has the id "color-2", reads "Color
                // 3" and writes "color 3" when chosen. The check mark is fixed to that index and
                // doesn't follow the choice.
                onSelect: () => setChosen(`color ${index + 1}`),
              })),
            },
            { id: "nothing", label: "Does nothing" },
            { id: "more", label: "More", disabled: true, submenu: [{ id: "inner", label: "Inner" }] },
            { id: "tracks-delete", label: "Delete track", danger: true, onSelect: () => setChosen("delete") },
          ],
        },
      ],
    [hasMore],
  );
  // Registered for "tracks" alone; a right-click on "workspace" goes through the same `openMenu`
  // call without a builder from this component.
  useContextMenuArea("tracks", buildTracks);
  const area = (id: ContextMenuArea) => (
    // biome-ignore lint/a11y/noStaticElementInteractions: it stands for a part of the workspace.
    <div
      data-area={id}
      onPointerDown={({ button }) => {
        // Button 0 is the primary one, so pressing the right button opens a menu without changing
        // the selected area.
        if (button === 0) shellStore.getState().setSelectedContextArea(id as ContextArea);
      }}
      onContextMenu={(event) => {
        // Keeps the browser's own context menu from opening as well.
        event.preventDefault();
        // The position is relative to the viewport, not to the area. The payload is what the
        // builder shows as the title, here "Rhodes".
        openMenu({ area: id, x: event.clientX, y: event.clientY, payload: "Rhodes" });
      }}
    >
      {id}
    </div>
  );
  return (
    <>
      {area("tracks")}
      {area("workspace")}
      <output data-testid="chosen">{chosen}</output>
    </>
  );
}

function Inspector() {
  // Measured in beats, where 4 / value gives the label: 0.25 reads "1/16", 0.5 reads "1/8" and 1
  // reads "1/4".
  const [grid, setGrid] = useState(0.25);
  return (
    <InspectorPanel
      label="MIDI clip inspector"
      header={<InspectorPanelHeader title="Verse chords 2 with a long name" subtitle="Rhodes" hint="Verse chords 2" />}
    >
      <InspectorSection
        title="Timing"
        headerAction={<InspectorHeaderAction label="Reset" title="Reset timing" onClick={() => {}} />}
      >
        <InspectorField label="Start" unit="beats">
          <input type="number" defaultValue={4} />
        </InspectorField>
        <InspectorField label="Length">
          <input type="number" defaultValue={16} disabled />
        </InspectorField>
        <InspectorSelectField
          label="Grid"
          ariaLabel="Grid"
          value={grid}
          onChange={setGrid}
          options={[0.25, 0.5, 1].map((value) => ({ value, label: `1/${4 / value}` }))}
        />
      </InspectorSection>
      <InspectorSection title="Notes">
        <InspectorActionButton
          icon="copy"
          label="Duplicate"
          title="Duplicate notes"
          command="edit.duplicate"
          onClick={() => {}}
        />
        <InspectorActionButton icon="piano" label="Scale" title="Keep to the scale" active onClick={() => {}} />
        <InspectorActionButton
          icon="scissors"
          label="Double note length"
          title="Double note length"
          disabled
          disabledReason="Select notes first"
          onClick={() => {}}
        />
        <InspectorStatusNote>12 notes quantized</InspectorStatusNote>
      </InspectorSection>
    </InspectorPanel>
  );
}
