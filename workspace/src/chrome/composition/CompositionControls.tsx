import { TIME_SIGNATURE_OPTIONS } from "@corvane/editors/music";
import { compositionStore } from "@corvane/page/appState";
import { changeProjectMeter, tellUnsavedSetting } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { KeyPicker, Options } from "./KeyPicker.tsx";
import { TempoField } from "./TempoField.tsx";

/** The project's tempo, meter and key. */
export function CompositionControls() {
  const projectId = sessionStore.use.projectId();
  const settings = compositionStore(({ activeCompositionSettings }) => activeCompositionSettings);
  const { tempo, timeSignature, selectedKey, selectedScale } = settings;
  return (
    <>
      {/* A drag belongs to the project in which it began. */}
      <TempoField key={projectId} projectId={projectId} tempo={tempo} />
      <label className="comp comp-meter" title="Time signature">
        <span className="comp-word">Time</span>
        <select
          aria-label="Time signature"
          className="num"
          value={timeSignature}
          disabled={!projectId}
          onChange={(event) => void changeMeter(event.target.value, projectId)}
        >
          <Options values={TIME_SIGNATURE_OPTIONS} current={timeSignature} />
        </select>
      </label>
      <KeyPicker key={`key ${projectId}`} projectId={projectId} musicalKey={selectedKey} scale={selectedScale} />
    </>
  );
}

async function changeMeter(timeSignature: string, projectId: string): Promise<void> {
  const result = await changeProjectMeter(timeSignature, projectId);
  if (result?.status !== "accepted") return result ? tellUnsavedSetting(result) : undefined;
  if (result.rejected) tellUnsavedSetting({ status: "rejected", error: result.rejected });
}
