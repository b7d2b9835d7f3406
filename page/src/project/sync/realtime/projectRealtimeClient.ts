import type { EngineProjectSnapshot, ProjectSyncEvent } from "@corvane/project-ops";
import type { AgentApiService } from "../../../api/agentApiService.ts";
import { isServiceThere } from "../../../api/serviceGate.ts";
import { markStudioUpdateRequired } from "../../../api/studioCompatibility.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { createEventChannel } from "../../../store/eventChannel.ts";
import { createProjectQueue } from "../../core/projectQueue.ts";
import { conflictSnapshotOf } from "../conflictSnapshot.ts";
import { createPendingAcknowledgements } from "./pendingAcknowledgements.ts";
import {
  type ApplyOpsRequest,
  type Presence,
  parseRealtimeMessage,
  type RealtimeClientMessage,
  type RealtimeRejection,
  type RealtimeServerMessage,
} from "./realtimeMessages.ts";
import { reconnectDelayMs } from "./reconnectDelay.ts";

const REFRESH_AUTH_CLOSE_CODE = 4001;
const STUDIO_UPDATE_REQUIRED_CLOSE_CODE = 4426;
const INITIAL_SNAPSHOT_TIMEOUT_MS = 10_000;
/** For a line that is there, but slow: as long as any large answer may take. */
const SLOW_SNAPSHOT_TIMEOUT_MS = 120_000;
/** After so many tries in a row, whoever follows the project is asked to begin anew. */
const RESYNC_NEEDED_ATTEMPTS = 5;

const CONNECTION_CLOSED = "Realtime connection closed before pending operations completed.";

type ServiceClient = Pick<
  AgentApiService,
  "getRealtimeUrl" | "resolveAuthToken" | "refreshAuthSession" | "applyProjectOps" | "listProjectOperationsSince"
>;

interface ProjectRevision {
  readonly projectId: string;
  readonly revision: number;
}

/** The wait for a socket to be of use. */
interface PendingSnapshot {
  readonly socket: WebSocket;
  timer: ReturnType<typeof setTimeout>;
  /** Then a failure ends it, and the caller decides what comes next. Any later one is followed by another try. */
  readonly isFirst: boolean;
  resolve(): void;
  reject(error: Error): void;
}

/** An edit or the subscription was refused; the snapshot is what the service had then. */
class RealtimeRefusal extends Error {
  override readonly name = "RealtimeRefusal";
  readonly snapshot: EngineProjectSnapshot;

  constructor({ reason, snapshot }: RealtimeRejection) {
    super(reason);
    this.snapshot = snapshot;
  }
}

/** The page's one live connection to the hosted service, which tells of one project at a time. */
export class ProjectRealtimeClient {
  readonly #api: ServiceClient;
  #socket: WebSocket | null = null;
  #projectId: string | null = null;
  #connecting: Promise<void> | null = null;
  #pendingSnapshot: PendingSnapshot | null = null;
  #reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  #tryAgain = () => {};
  /** Since the last snapshot. */
  #reconnectAttempts = 0;
  #hasEmittedResyncNeeded = false;
  /** The project whose next snapshot its listeners don't get: they have newer work than the service. */
  #suppressedProjectId: string | null = null;
  readonly #pendingOps = createPendingAcknowledgements();
  readonly #inOrder = createProjectQueue();
  readonly #latestRevisions = new Map<string, number>();

  readonly #snapshots = createEventChannel<EngineProjectSnapshot>("realtimeSnapshot");
  readonly #snapshotRevisions = createEventChannel<ProjectRevision>("realtimeSnapshotRevision");
  readonly #events = createEventChannel<ProjectSyncEvent>("realtimeEvent");
  readonly #rejections = createEventChannel<RealtimeRejection>("realtimeReject");
  readonly #presences = createEventChannel<Presence>("realtimePresence");
  readonly #chats = createEventChannel<string>("realtimeChat");
  readonly #resyncs = createEventChannel<string>("realtimeResyncNeeded");
  readonly #openings = createEventChannel<string>("realtimeConnectionOpened");
  readonly #losses = createEventChannel<string>("realtimeConnectionLost");

  readonly onSnapshot = this.#snapshots.on;
  /** Also told of the snapshots that are withheld from the others. */
  readonly onSnapshotRevision = this.#snapshotRevisions.on;
  readonly onEvent = this.#events.on;
  readonly onReject = this.#rejections.on;
  readonly onPresence = this.#presences.on;
  /** Told the chat in which another studio of the user has written. */
  readonly onChatChanged = this.#chats.on;
  readonly onResyncNeeded = this.#resyncs.on;
  /** Told the project for which the service can be reached. On a slow line its snapshot comes much later. */
  readonly onConnectionOpened = this.#openings.on;
  /** Told the project whose connection has ended by itself, and again after each try that doesn't bring it back. */
  readonly onConnectionLost = this.#losses.on;

  constructor(api: ServiceClient) {
    this.#api = api;
  }

  /** Ends when the project's snapshot has come. A first connection that can't be made isn't tried again by itself. */
  async connect(projectId: string): Promise<void> {
    if (this.#projectId === projectId) {
      if (this.#connecting) return this.#connecting;
      if (this.#isOpen()) return;
      this.#forgetFailures();
      return this.#reconnect(projectId, { refreshSession: false });
    }
    const isSuppressed = this.#suppressedProjectId === projectId;
    this.disconnect();
    if (isSuppressed) this.#suppressedProjectId = projectId;
    this.#projectId = projectId;
    return this.#openSocket({ isFirst: true });
  }

  /** The same without the first snapshot, and done as soon as the socket is open. */
  async connectForEventsOnly(projectId: string): Promise<void> {
    this.#suppressedProjectId = projectId;
    try {
      await this.connect(projectId);
    } catch (error) {
      if (this.#suppressedProjectId === projectId) this.#suppressedProjectId = null;
      throw error;
    }
  }

  disconnect(): void {
    this.#suppressedProjectId = null;
    clearTimeout(this.#reconnectTimer);
    this.#reconnectTimer = undefined;
    this.#endPendingSnapshot()?.resolve();
    this.#dropSocket();
    this.#projectId = null;
    this.#forgetFailures();
    this.#pendingOps.rejectAll(CONNECTION_CLOSED);
  }

  /** Somebody looks whether the service is back: the next try waits no longer, and those after it not for long. */
  tryNow(): void {
    if (this.#reconnectTimer === undefined) return;
    clearTimeout(this.#reconnectTimer);
    this.#forgetFailures();
    this.#tryAgain();
  }

  /** Connects anew at once, with a new session. */
  async resume(projectId: string): Promise<void> {
    this.#projectId = projectId;
    try {
      await this.#api.refreshAuthSession();
      if (this.#projectId !== projectId) return;
      this.#forgetFailures();
      const reason = "Realtime connection was refreshed before";
      this.#endPendingSnapshot()?.reject(new Error(`${reason} initial snapshot arrived.`));
      this.#pendingOps.rejectAll(`${reason} pending operations completed.`);
      await this.#openSocket({ isFirst: false });
    } catch (error) {
      if (this.#projectId === projectId) this.#scheduleReconnect({ refreshSession: true });
      throw error;
    }
  }

  readonly reconnectNow = (projectId: string): Promise<void> => this.resume(projectId);

  async applyProjectOpsHttp(projectId: string, request: ApplyOpsRequest): Promise<ProjectSyncEvent> {
    try {
      const event = await this.#api.applyProjectOps(projectId, request);
      this.rememberSnapshot(event);
      return event;
    } catch (error) {
      const snapshot = conflictSnapshotOf(error);
      if (snapshot) this.rememberSnapshot(snapshot);
      throw error;
    }
  }

  /** In ascending order of their revisions. */
  async listProjectOperationsSince(
    projectId: string,
    revision: number,
    { limit }: { readonly limit?: number } = {},
  ): Promise<readonly ProjectSyncEvent[]> {
    const events = await this.#api.listProjectOperationsSince(projectId, revision, limit);
    for (const event of events) this.rememberSnapshot(event);
    return events;
  }

  /** Over the socket; over HTTP when that gives no answer. The edits of one project go one after another. */
  applyOps(projectId: string, request: ApplyOpsRequest): Promise<ProjectSyncEvent> {
    return this.#inOrder(projectId, async () => {
      const latest = this.#latestRevisions.get(projectId) ?? 0;
      const adjusted = { ...request, baseRevision: Math.max(latest, request.baseRevision) };
      try {
        return await this.#applyOverSocket(projectId, adjusted);
      } catch (error) {
        if (error instanceof RealtimeRefusal) throw error;
        return this.applyProjectOpsHttp(projectId, adjusted);
      }
    });
  }

  async updatePresence(projectId: string, presence: Presence): Promise<void> {
    await this.connect(projectId);
    if (this.#isOpen()) this.#send({ ...presence, type: "presence.update", projectId });
  }

  rememberSnapshot({ projectId, revision }: ProjectRevision): void {
    if (revision > (this.#latestRevisions.get(projectId) ?? 0)) this.#latestRevisions.set(projectId, revision);
  }

  async #applyOverSocket(projectId: string, request: ApplyOpsRequest): Promise<ProjectSyncEvent> {
    await this.connect(projectId);
    if (!this.#isOpen()) throw new Error("Realtime socket is not connected");
    const acknowledged = this.#pendingOps.wait(request.clientOpId);
    this.#send({ ...request, type: "apply_ops", projectId });
    logHandshake("op_sent", { transport: "websocket", socketReadyState: this.#socket?.readyState });
    const event = await acknowledged;
    const { revision, operations } = event;
    logHandshake("op_ack_received", { transport: "websocket", revision, operationCount: operations.length });
    return event;
  }

  #openSocket({ isFirst }: Pick<PendingSnapshot, "isFirst">): Promise<void> {
    clearTimeout(this.#reconnectTimer);
    this.#reconnectTimer = undefined;
    this.#dropSocket();
    if (!isServiceThere()) {
      if (isFirst) this.#leaveProject();
      return Promise.reject(new Error("Realtime connection failed"));
    }
    const projectId = this.#projectId ?? "";
    const address = new URL(this.#api.getRealtimeUrl());
    const token = this.#api.resolveAuthToken();
    if (token) address.searchParams.set("token", token);
    logHandshake("ws_connect_start", { projectId, realtimeUrlHost: address.host, hasAuthToken: Boolean(token) });

    const socket = new WebSocket(address);
    this.#socket = socket;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const giveUp = () =>
      this.#failConnection(socket, new Error("Realtime connection timed out before initial snapshot arrived."));
    const goOnWaiting = () => {
      // Somebody waits for a first connection. Any other brings no large project if each try is given up so soon.
      if (isFirst || socket.readyState !== WebSocket.OPEN) giveUp();
      else pending.timer = setTimeout(giveUp, SLOW_SNAPSHOT_TIMEOUT_MS - INITIAL_SNAPSHOT_TIMEOUT_MS);
    };
    const timer = setTimeout(goOnWaiting, INITIAL_SNAPSHOT_TIMEOUT_MS);
    const pending: PendingSnapshot = { socket, timer, isFirst, resolve, reject };
    this.#pendingSnapshot = pending;

    // A socket that has been replaced has nothing to say any more.
    const whileCurrent =
      <Message>(handle: (message: Message) => void) =>
      (message: Message) => {
        if (this.#socket === socket) handle(message);
      };
    socket.addEventListener(
      "open",
      whileCurrent(() => {
        logHandshake("ws_open", { projectId, socketReadyState: socket.readyState });
        this.#send({ type: "subscribe", projectId });
        logHandshake("subscribe_sent", { projectId });
        this.#openings.emit(projectId);
        if (this.#suppressedProjectId === projectId) this.#endPendingSnapshot()?.resolve();
      }),
    );
    socket.addEventListener(
      "message",
      whileCurrent(({ data }: MessageEvent) => {
        const message = parseRealtimeMessage(data);
        if (message) this.#handleMessage(message);
      }),
    );
    socket.addEventListener(
      "error",
      whileCurrent(() => {
        logHandshake("ws_error", { projectId });
        this.#failConnection(socket, new Error("Realtime connection failed"));
      }),
    );
    socket.addEventListener("close", (event) => {
      const { code, reason, wasClean } = event;
      logHandshake("ws_close", { projectId, code, reason, wasClean });
      if (this.#socket === socket) this.#handleClose(code);
    });

    const connecting = promise.finally(() => {
      if (this.#connecting === connecting) this.#connecting = null;
    });
    // Whoever reconnects in the background has nobody to tell.
    connecting.catch(() => {});
    this.#connecting = connecting;
    return connecting;
  }

  /** Only while the socket isn't of use yet. */
  #failConnection(socket: WebSocket, error: Error): void {
    if (this.#pendingSnapshot?.socket !== socket) return;
    const { isFirst, reject } = this.#pendingSnapshot;
    this.#endPendingSnapshot();
    this.#dropSocket();
    if (isFirst) this.#leaveProject();
    reject(error);
  }

  #leaveProject(): void {
    if (this.#suppressedProjectId === this.#projectId) this.#suppressedProjectId = null;
    this.#projectId = null;
  }

  #handleClose(code: number): void {
    this.#socket = null;
    if (this.#projectId !== null) this.#losses.emit(this.#projectId);
    this.#endPendingSnapshot()?.reject(new Error("Realtime connection closed before initial snapshot arrived."));
    this.#pendingOps.rejectAll(CONNECTION_CLOSED);
    if (code === STUDIO_UPDATE_REQUIRED_CLOSE_CODE) {
      // Also a reconnect that this has ended must not be followed by the next.
      this.disconnect();
      markStudioUpdateRequired(null);
    } else this.#scheduleReconnect({ refreshSession: code === REFRESH_AUTH_CLOSE_CODE });
  }

  #scheduleReconnect({ refreshSession }: { readonly refreshSession: boolean }): void {
    const projectId = this.#projectId;
    if (this.#reconnectTimer !== undefined || projectId === null) return;
    this.#reconnectAttempts += 1;
    if (this.#reconnectAttempts >= RESYNC_NEEDED_ATTEMPTS && !this.#hasEmittedResyncNeeded) {
      this.#hasEmittedResyncNeeded = true;
      this.#resyncs.emit(projectId);
    }
    this.#tryAgain = () => {
      this.#reconnectTimer = undefined;
      this.#reconnect(projectId, { refreshSession }).catch(() => {});
    };
    this.#reconnectTimer = setTimeout(this.#tryAgain, reconnectDelayMs(this.#reconnectAttempts));
  }

  /** A failure is followed by the next try. */
  async #reconnect(projectId: string, { refreshSession }: { readonly refreshSession: boolean }): Promise<void> {
    // Somebody may connect, or go to another project, while the session is being renewed.
    const isStillLost = () => this.#projectId === projectId && !this.#socket;
    try {
      if (refreshSession) await this.#api.refreshAuthSession();
      if (isStillLost()) await this.#openSocket({ isFirst: false });
    } catch (error) {
      if (isStillLost()) {
        this.#losses.emit(projectId);
        this.#scheduleReconnect({ refreshSession });
      }
      throw error;
    }
  }

  #handleMessage(message: RealtimeServerMessage): void {
    const { projectId, clientOpId } = message as Partial<RealtimeRejection>;
    logHandshake("ws_message_received", { messageType: message.type, projectId, clientOpId });
    switch (message.type) {
      case "snapshot":
        this.#handleSnapshot(message.snapshot);
        break;
      case "event":
        this.rememberSnapshot(message.event);
        if (!this.#pendingOps.settle(message.event)) this.#events.emit(message.event);
        break;
      case "applied":
        this.rememberSnapshot(message.event);
        this.#pendingOps.settle(message.event);
        break;
      case "reject":
        this.#handleReject(message);
        break;
      case "presence":
        this.#presences.emit(message);
        break;
      case "chat":
        this.#chats.emit(message.chatId);
    }
  }

  #handleSnapshot(snapshot: EngineProjectSnapshot): void {
    const { projectId, revision, tracks, clips } = snapshot;
    this.rememberSnapshot(snapshot);
    const pending = this.#endPendingSnapshot();
    if (pending) {
      logHandshake("ws_snapshot_received", { revision, trackCount: tracks.length, clipCount: clips.length });
      pending.resolve();
    }
    this.#forgetFailures();
    const isSuppressed = this.#suppressedProjectId === projectId;
    if (isSuppressed) this.#suppressedProjectId = null;
    else this.#snapshots.emit(snapshot);
    this.#snapshotRevisions.emit({ projectId, revision });
  }

  #handleReject(rejection: RealtimeRejection): void {
    const { projectId, clientOpId, reason, snapshot } = rejection;
    this.rememberSnapshot(snapshot);
    logHandshake("ws_reject", { projectId, clientOpId, reason, revision: snapshot.revision });
    const refusal = new RealtimeRefusal(rejection);
    const pending = this.#pendingSnapshot;
    if (pending && (projectId === this.#projectId || clientOpId === "")) {
      this.#failConnection(pending.socket, refusal);
      // Whoever has asked for a first connection learns it from that.
      if (pending.isFirst) return;
    }
    // Without an edit, it is the project that can't be followed any more.
    if (clientOpId === "") {
      if (projectId === this.#projectId) this.#resyncs.emit(projectId);
      return;
    }
    this.#pendingOps.reject(clientOpId, refusal);
    this.#rejections.emit(rejection);
  }

  #endPendingSnapshot(): PendingSnapshot | null {
    const pending = this.#pendingSnapshot;
    clearTimeout(pending?.timer);
    this.#pendingSnapshot = null;
    return pending;
  }

  /** Since it isn't the current one any more, its end starts no reconnect. */
  #dropSocket(): void {
    const socket = this.#socket;
    this.#socket = null;
    this.#connecting = null;
    try {
      socket?.close();
    } catch (error) {
      pageLogger.debug("[ProjectRealtimeHandshake] The socket could not be closed", error);
    }
  }

  #forgetFailures(): void {
    this.#reconnectAttempts = 0;
    this.#hasEmittedResyncNeeded = false;
  }

  #isOpen(): boolean {
    return this.#socket?.readyState === WebSocket.OPEN;
  }

  #send(message: RealtimeClientMessage): void {
    this.#socket?.send(JSON.stringify(message));
  }
}

/** Never the address as a whole: it holds the access token. */
function logHandshake(event: string, fields: Readonly<Record<string, unknown>>): void {
  pageLogger.info("[ProjectRealtimeHandshake]", { event, ...fields });
}
