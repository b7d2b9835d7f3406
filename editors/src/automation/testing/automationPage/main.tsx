// A track's lanes as the arrangement shows them, over a real project.
import "./page.css";
import { undoLastChange } from "@corvane/page/project/edit";
import { useProjectView } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { trackStyle } from "@corvane/page/theme";
import type { ProjectOperation } from "@corvane/project-ops";
import { editorsState } from "../../../testing/editorsState.ts";
import {
  AddAutomationMenu,
  AutomationLaneEditor,
  AutomationPresencePip,
  createAutomationLane,
  findLaneForTargetOption,
  isLaneEnabled,
  listAutomationTargets,
  replaceAutomationLaneTarget,
  setAutomationLaneEnabled,
  submitAutomationOps,
} from "../../index.ts";

/**
 * Asks the session at each call, so a handler or the probe uses the project of that moment rather
 * than of an earlier render.
 */
const projectId = () => sessionStore.getState().projectId;

/**
 * Shows one strip for each lane of the first track, then a menu that adds a lane. It keeps no
 * state of its own: the handlers change the project, and the result comes back through
 * useProjectView.
 */
function AutomationPage() {
  const project = useProjectView();
  const track = project.tracks.get(project.trackOrder[0] ?? "");
  // A project without tracks still gets its main element, which openAutomationPage waits for.
  if (!track) return <main />;
  // The kind is fixed, so the synth's params are offered whatever instrument the track has.
  const options = listAutomationTargets(track, "synth");
  const lanes = (project.automationLanesByTrack.get(track.id) ?? []).map((id) => project.automationLanes.get(id)!);
  // Turns the search round: each option is tried against a list of just this lane, to find the
  // option for a lane. A lane whose target isn't offered has none, and its strip then goes without
  // a label or a selected key.
  const optionOf = (lane: (typeof lanes)[0]) => options.find((option) => findLaneForTargetOption([lane], option));
  // Lanes without an option add no key.
  const usedKeys = new Set(lanes.flatMap((lane) => optionOf(lane)?.key ?? []));
  return (
    <main style={trackStyle(3)}>
      {lanes.map((lane) => {
        const option = optionOf(lane);
        return (
          <section key={lane.id} className="strip" aria-label={option?.label}>
            <header>
              <AddAutomationMenu
                label="Automation"
                options={options}
                selectedKey={option?.key}
                usedKeys={usedKeys}
                onSelect={(key) => {
                  // The key must be one of the options, which is all that the menu is given. What
                  // remains of the option serves as context, so it holds the effect or device kind
                  // next to the menu's own fields.
                  const { target, ...context } = options.find((each) => each.key === key)!;
                  void replaceAutomationLaneTarget({
                    projectId: projectId(),
                    lane,
                    target,
                    context,
                    fromContext: option,
                  });
                }}
              />
              <span className="gauge" style={{ width: 60 }}>
                <AutomationPresencePip
                  inline
                  presence={isLaneEnabled(lane) ? "following" : "overridden"}
                  controlLabel={option?.label ?? ""}
                  onReenable={() => void setAutomationLaneEnabled(projectId(), lane.id, true)}
                />
                −5.2
              </span>
            </header>
            <AutomationLaneEditor
              lane={lane}
              projectId={projectId()}
              width={640}
              pixelsPerBeat={40}
              scrollX={0}
              snapBeats={0.5}
              paramContext={option}
            />
          </section>
        );
      })}
      <AddAutomationMenu
        mode="add"
        label="Add automation"
        options={options}
        usedKeys={usedKeys}
        onSelect={(key) => {
          // The static value is taken out of the context because the new lane gets it as a field
          // of its own.
          const { target, staticValue, ...context } = options.find((each) => each.key === key)!;
          const lane = { projectId: projectId(), laneId: crypto.randomUUID(), target, context, staticValue };
          // The beat is fixed, so a lane added here doesn't depend on a running transport.
          void createAutomationLane({ ...lane, playheadBeat: 2 });
        }}
      />
    </main>
  );
}

// The probe changes the project without going through the page's controls. Its submit takes the
// operations as separate arguments and passes them on together as one list.
mountTestPage({
  ...editorsState,
  probe: { undo: undoLastChange, submit: (...ops: ProjectOperation[]) => submitAutomationOps(projectId(), ops) },
  view: <AutomationPage />,
});
