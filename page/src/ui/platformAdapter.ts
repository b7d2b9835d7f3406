import { createContext, useContext } from "react";
import type { PlatformAdapter } from "../session/platformAdapter.ts";

/** The page's root provides the adapter that it got from the host. */
export const PlatformAdapterContext = createContext<PlatformAdapter | null>(null);

export function usePlatformAdapter(): PlatformAdapter {
  const adapter = useContext(PlatformAdapterContext);
  if (!adapter) throw new Error("PlatformAdapter not provided. Wrap your app with <AgentApp adapter={...} />");
  return adapter;
}
