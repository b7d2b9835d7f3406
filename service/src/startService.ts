/*
 * Puts the service together from its settings: it opens the data folder and its stores, builds the
 * HTTP server from lists of routes, attaches the realtime hub to that server and only then starts
 * to listen. The routes and the hub share one database handle and one set of edited projects.
 * Closing ends the hub and the instruments first, then the server, and the database last, since
 * requests that are still running may need it.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { accountRoutes } from "./accounts/accountRoutes.ts";
import { readOrWriteOwnerKey } from "./accounts/ownerKey.ts";
import { forgetOldTokens, keepSessions } from "./accounts/sessions.ts";
import { forUsersOf } from "./accounts/signedIn.ts";
import { localAccount } from "./accounts/users.ts";
import { chatRoutes } from "./chats/chatRoutes.ts";
import { createKeptMessages } from "./chats/keptMessages.ts";
import { assetRoutes } from "./files/assetRoutes.ts";
import { openStoredFiles } from "./files/storedFiles.ts";
import { removeAbandonedFiles } from "./files/unusedFiles.ts";
import { isLoopback, ownNames } from "./http/callers.ts";
import { addressAt, listenAsBefore } from "./http/heldPort.ts";
import { createHttpServer } from "./http/httpServer.ts";
import { openInstrumentLibrary } from "./instruments/instrumentRoutes.ts";
import { modelRoutes } from "./model/chatRoute.ts";
import { createModelChooser } from "./model/chooseModel.ts";
import { createEditedProjects } from "./projects/editedProjects.ts";
import { projectRoutes } from "./projects/projectRoutes.ts";
import { openRealtimeHub, type RealtimeHub } from "./realtime/realtimeHub.ts";
import type { ServiceSettings } from "./serviceSettings.ts";
import { openProviderKeys } from "./settings/providerKeys.ts";
import { settingsRoutes } from "./settings/settingsRoutes.ts";
import { telemetryRoutes } from "./site/telemetryRoutes.ts";
import { siteRoutes } from "./site/webSite.ts";
import { generationRoutes } from "./sounds/generationRoutes.ts";
import { closeDatabase, openDatabase } from "./store/openDatabase.ts";
import { holdSpareRoom } from "./store/spareRoom.ts";

export interface RunningService {
  readonly url: string;
  close(): Promise<void>;
}

export async function startService(settings: ServiceSettings): Promise<RunningService> {
  const { dataFolder, port, host, password, localModel, preparesInstruments } = settings;
  // A missing or empty password is accepted only for a loopback host. The check comes before
  // anything touches the disk, so a refused start leaves no folder and no database behind.
  if (!isLoopback(host) && !password) {
    throw new Error(`Other computers could reach the service at ${host}: set RAVO_SERVICE_PASSWORD first.`);
  }
  // The mode applies to folders that are created here; one that already exists keeps its
  // permissions.
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
  const db = openDatabase(join(dataFolder, "service.db"));
  holdSpareRoom(db);
  // Whoever has the database is the only one who may write a key.
  const ownerKey = readOrWriteOwnerKey(dataFolder);
  forgetOldTokens(db);
  localAccount(db);

  const forUsers = forUsersOf(db);
  const projects = createEditedProjects(db);
  const messages = createKeptMessages(db);
  const files = openStoredFiles(dataFolder);
  await removeAbandonedFiles(db, files);
  const providerKeys = openProviderKeys(db, dataFolder);
  const instruments = openInstrumentLibrary(dataFolder);
  const names = ownNames(host);
  // The hub needs the server, and the server needs the routes, two of which call the hub. Their
  // callbacks therefore read this variable only when they run, and `?.` covers the time before it
  // is set.
  let hub: RealtimeHub | undefined;

  const server = createHttpServer(
    [
      ...accountRoutes(db, forUsers, { ownerKey, password }, (sessionId) => hub?.endSession(sessionId)),
      ...projectRoutes(db, projects, files, forUsers, (id, deletedBy) => hub?.tellOfDeletion(id, deletedBy)),
      ...assetRoutes(db, files, forUsers),
      ...chatRoutes(db, messages, forUsers),
      ...settingsRoutes(db, providerKeys, forUsers),
      ...modelRoutes(db, messages, createModelChooser(providerKeys, localModel), forUsers),
      ...generationRoutes(forUsers),
      ...telemetryRoutes(dataFolder, forUsers),
      ...instruments.routes,
      ...siteRoutes(),
    ],
    names,
  );
  hub = openRealtimeHub(server, names, db, projects);
  messages.onSaved(hub.tellOfChat);
  const heldPort = await listenAsBefore(server, dataFolder, host, port);
  if (preparesInstruments) instruments.prepare();

  return {
    url: addressAt(host, heldPort),
    async close() {
      hub.close();
      instruments.close();
      // `server.close` waits for open connections. Idle ones are ended at once, the others get two
      // seconds before they are cut. `unref` keeps that timer from holding the process when
      // everything ended sooner.
      await new Promise<void>((resolve) => {
        server.close(() => resolve());
        server.closeIdleConnections();
        setTimeout(() => server.closeAllConnections(), 2000).unref();
      });
      keepSessions(db);
      closeDatabase(db);
    },
  };
}
