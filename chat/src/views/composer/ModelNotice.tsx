import { shellStore } from "@corvane/page/appState";
import { useModelPresetsState } from "@corvane/page/models";
import { Button } from "@corvane/page/ui";

/** Without a model, the service has no presets either. */
export const useNeedsModel = (): boolean => useModelPresetsState().presetsUnavailable;

/** Takes the place of a composer that nobody would answer. */
export const ModelNotice = () => (
  <div className="composer-box composer-notice" role="status">
    <div>The agent needs a model</div>
    <p>Everything else works without one.</p>
    <Button variant="primary" onClick={() => shellStore.getState().openSettingsPage("models")}>
      Open settings
    </Button>
  </div>
);
