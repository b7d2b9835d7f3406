import { useEffect, useRef } from "react";
import { modelPresetsStore } from "../../models/modelPresetsSlice.ts";
import { useAuth } from "../../session/AuthProvider.tsx";
import { useAccountSettingsLoaded, useUserSetting } from "../UserSettingsProvider.tsx";

/** Asks for the model presets whenever the user or their changes to the presets are others than before. */
export function useModelPresetsRefresh(): void {
  const { authUser } = useAuth();
  const isLoaded = useAccountSettingsLoaded();
  const overrides = JSON.stringify(useUserSetting("agent_preset_overrides"));
  const userId = authUser?.id;
  const lastKey = useRef("");
  useEffect(() => {
    if (!userId || !isLoaded) return;
    const key = `${userId}|${overrides}`;
    const { modelPresetsStatus, fetchModelPresets } = modelPresetsStore.getState();
    if (key === lastKey.current && modelPresetsStatus === "ready") return;
    lastKey.current = key;
    void fetchModelPresets(userId);
  }, [userId, isLoaded, overrides]);
}
