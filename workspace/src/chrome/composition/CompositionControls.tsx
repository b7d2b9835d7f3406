/*
 * Puts the tempo, meter and key fields side by side and feeds them from the active composition
 * settings. Each field is keyed by the project, so a switch makes them anew and drops half-typed
 * text, an open popover or a pending choice. Tempo and key save by themselves; the meter goes
 * through the function below.
 */
import { compositionStore } from "@corvane/page/appState";
import { changeProjectMeter, tellUnsavedSetting } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { KeyPicker } from "./KeyPicker.tsx";
import { MeterField } from "./MeterField.tsx";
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
      <MeterField
        key={`meter ${projectId}`}
        timeSignature={timeSignature}
        isDisabled={!projectId}
        change={(next) => changeMeter(next, projectId)}
      />
      <KeyPicker key={`key ${projectId}`} projectId={projectId} musicalKey={selectedKey} scale={selectedScale} />
    </>
  );
}

/**
 * MeterField waits for this promise before it drops the choice it shows. No result ends quietly,
 * and an accepted change can still carry a rejection, which is told as one.
 */
async function changeMeter(timeSignature: string, projectId: string): Promise<void> {
  const result = await changeProjectMeter(timeSignature, projectId);
  if (result?.status !== "accepted") return result ? tellUnsavedSetting(result) : undefined;
  if (result.rejected) tellUnsavedSetting({ status: "rejected", error: result.rejected });
}
