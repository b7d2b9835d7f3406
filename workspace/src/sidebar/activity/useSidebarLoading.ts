import { chatActivityStore } from "@corvane/chat/state";
import { pageLogger } from "@corvane/page/log";
import { projectStore } from "@corvane/page/project/catalog";
import { getAuthenticatedUserId, sessionStore, useAuth } from "@corvane/page/session";
import { useEffect, useState } from "react";
import { loadOpenChats, loadOtherChats } from "./loadChats.ts";

/** For so long at most, a project that was published on another device is missing here. */
const OTHER_DEVICES_MS = 15_000;

interface ProjectsLoad {
  /** The first load runs. */
  readonly isLoading: boolean;
  /** It has ended, well or badly. */
  readonly hasLoaded: boolean;
}

/** Reads the projects and their chats for as long as the sidebar is there. */
export function useSidebarLoading(isOpen: boolean): ProjectsLoad {
  const [hasLoaded, setLoaded] = useState(false);
  const userId = useAuth().authUser?.id;
  const projects = projectStore.use.projects();
  const loadedForUserId = projectStore.use.projectsLoadedForUserId();
  const openId = sessionStore.use.projectId();
  const count = projects.length;

  useEffect(() => {
    void loadProjects().finally(() => setLoaded(true));
    chatActivityStore
      .getState()
      .load()
      .catch((error) => pageLogger.warn("Failed to load chat activity", error));
  }, []);
  useEffect(() => {
    if (hasLoaded && userId && loadedForUserId !== userId) void loadProjects();
  }, [hasLoaded, userId, loadedForUserId]);
  useEffect(() => {
    if (hasLoaded && isOpen && count === 0) void loadProjects();
  }, [hasLoaded, isOpen, count]);
  useEffect(() => {
    // Whoever comes back may have published a project on another device.
    window.addEventListener("focus", loadProjects);
    return () => window.removeEventListener("focus", loadProjects);
  }, []);
  useEffect(() => {
    // Whoever works on two devices side by side leaves neither window.
    const timer = setInterval(followOtherDevices, OTHER_DEVICES_MS);
    return () => clearInterval(timer);
  }, []);
  // Another user has other chats.
  useEffect(() => {
    if (!openId) return undefined;
    const leaving = new AbortController();
    void loadOpenChats(openId, leaving.signal);
    return () => leaving.abort();
  }, [openId, userId]);
  useEffect(() => {
    const others = projects.map(({ id }) => id).filter((id) => id !== openId);
    const leaving = new AbortController();
    void loadOtherChats(others, leaving.signal);
    return () => leaving.abort();
  }, [projects, openId, userId]);
  return { isLoading: !hasLoaded, hasLoaded };
}

function followOtherDevices(): void {
  if (!document.hidden && getAuthenticatedUserId() !== null) void projectStore.getState().followServiceProjects();
}

async function loadProjects(): Promise<void> {
  try {
    await projectStore.getState().loadProjects();
  } catch (error) {
    pageLogger.error("Failed to load projects:", error);
  }
}
