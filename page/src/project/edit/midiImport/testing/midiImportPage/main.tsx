// A file field over an open project.
import { useState } from "react";
import { isWindowHeld } from "../../../../../desktop/index.ts";
import { mountTestPage } from "../../../../../testing/mount/index.ts";
import type { InstrumentAssignment } from "../../../../read/parameters/instrumentChange.ts";
import { useProjectView } from "../../../../read/selectors/appViewHooks.ts";
import { selectTrack } from "../../../../read/selectors/trackListSelection.ts";
import { deleteTrack } from "../../../tracks/deleteTrack.ts";
import { undoLastChange } from "../../../undoRedo.ts";
import type { RememberedMidiImport } from "../../useMidiImportDecision.tsx";
import { useMidiUpload } from "../../useMidiUpload.ts";

/**
 * The page only ever pushes to this array and never replaces it, so whoever reads it through the
 * probe finds the remembered answers in the order they were given.
 */
const remembered: RememberedMidiImport[] = [];
/** What the import waits for before it makes its tracks, and what then plays them. */
const sounds: { coming: Promise<void>; readonly devices: InstrumentAssignment[] } = {
  coming: Promise.resolve(),
  devices: [],
};

/** What the settings say when a project is opened. */
const preferences: Pick<Parameters<typeof useMidiUpload>[0], "destinationPreference"> = {};

/**
 * `sounds` is read anew at each call, so a pending promise put into `sounds.coming` holds an
 * import after its question and before its tracks are made. If that promise rejects, the import
 * ends with an error.
 */
async function chooseDevices() {
  await sounds.coming;
  // Read after the wait, so devices added in the meantime still count. They belong to the parts by
  // index: with one device and three parts, the second and third get the default instrument.
  return sounds.devices;
}

function MidiImportPage() {
  const [notice, setNotice] = useState("");
  // The preferences are spread in at each render, so a change to that object counts only from the
  // next render on.
  const { uploadMidi, error, importDialog } = useMidiUpload({
    ...preferences,
    chooseDevices,
    onNotice: setNotice,
    onRemember: (settings) => remembered.push(settings),
  });
  const { trackOrder, tracks, clips, clipsByTrack } = useProjectView();
  return (
    <main>
      <input type="file" aria-label="MIDI file" onChange={({ target }) => uploadMidi(target.files?.[0])} />
      <p role="alert">{error}</p>
      <p role="status">{notice}</p>
      <ul>
        {trackOrder.map((id) => (
          <li key={id}>
            {[tracks.get(id)?.name, ...(clipsByTrack.get(id) ?? []).map((clipId) => clips.get(clipId)?.name)].join(
              ": ",
            )}
          </li>
        ))}
      </ul>
      {importDialog}
    </main>
  );
}

mountTestPage({
  probe: { remembered, preferences, sounds, isWindowHeld, selectTrack, deleteTrack, undo: undoLastChange },
  view: <MidiImportPage />,
});
