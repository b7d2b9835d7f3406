/*
 * Maps operations on projects, publications, chats, accounts, telemetry and support to requests,
 * each described by a contract from apiContracts. A method puts its arguments into path params,
 * query or JSON body and leaves sending and reading the answer to ServiceTransport. Project lists
 * and sync events lose their null fields on the way back, and project updates lose the fields that
 * need no sending on the way out. Methods that resolve to nothing still await the request, so a
 * refusal rejects for their callers too.
 */
import type { ProviderKeyProvider } from "@corvane/agent-contracts";
import { apiContracts, type ProjectLayoutSnapshot } from "@corvane/api-contracts";
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { normalizeProjectSyncEvent, omitNullUpdatedAt } from "./absentFields.ts";
import type {
  AccountSettingsPatch,
  AnalyticsEvent,
  ProjectChanges,
  SupportReport,
  TelemetryEvent,
} from "./requestBodies.ts";
import { type RequestSettings, ServiceTransport } from "./serviceTransport.ts";
import { clampTempoBpm } from "./tempo.ts";

const { projects, publication, chats, account, telemetry, support } = apiContracts;

/** The page's one client of the hosted service, with an operation for each of its routes. */
export class AgentApiService extends ServiceTransport {
  createProject(name?: string) {
    // An empty name counts as none: the body is then {} and not a name of "".
    return this.request(projects.create, {}, json(name ? { name } : {}));
  }

  /** A new project with its first chat. */
  bootstrapProject(name?: string) {
    return this.request(projects.bootstrap, {}, json(name ? { name } : {}));
  }

  getProject(projectId: string) {
    return this.request(projects.get, { params: { projectId } });
  }

  async listProjects() {
    const answer = await this.request(projects.list);
    // Builds a new object, so only the projects of the answer reach the caller.
    return { projects: answer.projects.map(omitNullUpdatedAt) };
  }

  /** Null takes a value away. Without any change nothing is sent. */
  async updateProject(projectId: string, changes: ProjectChanges): Promise<void> {
    const { tempo } = changes;
    // Only a number is clamped: 500 is sent as 300. Null has to stay null to clear the tempo, and
    // the undefined that this line adds when no tempo was given is filtered out by fieldsOf.
    const body = fieldsOf({ ...changes, tempo: typeof tempo === "number" ? clampTempoBpm(tempo) : tempo });
    if (body) await this.request(projects.update, { params: { projectId } }, json(body));
  }

  async updateProjectLayout(
    projectId: string,
    changes: ProjectChanges & { layout?: Partial<ProjectLayoutSnapshot> },
  ): Promise<void> {
    // Here null means "leave alone", so this method can't clear a field: { name: "Song", key: null
    // } sends only the name. The filter looks at top-level fields, and a null inside layout would
    // stay.
    const body = fieldsOf(changes, (value) => value !== null);
    if (body) await this.request(projects.update, { params: { projectId } }, json(body));
  }

  async deleteProject(projectId: string): Promise<void> {
    await this.request(projects.remove, { params: { projectId } });
  }

  /**
   * The caller chooses the attemptId and passes the same one to the status, finalize and cancel
   * calls, which is what ties them to one attempt.
   */
  prepareProjectPublication(projectId: string, body: { attemptId: string; name?: string; description: string | null }) {
    return this.request(publication.prepare, { params: { projectId } }, json(body));
  }

  getProjectPublicationStatus(projectId: string, attemptId: string) {
    return this.request(publication.status, { params: { projectId }, query: { attemptId } });
  }

  finalizeProjectPublication(
    projectId: string,
    body: {
      attemptId: string;
      clientOpId: string;
      snapshot: EngineProjectSnapshot;
      requiredAssetIds: readonly string[];
    },
  ) {
    return this.request(publication.finalize, { params: { projectId } }, json(body));
  }

  cancelProjectPublication(projectId: string, body: { attemptId: string }) {
    return this.request(publication.cancel, { params: { projectId } }, json(body));
  }

  getProjectSnapshot(projectId: string) {
    return this.request(projects.snapshot, { params: { projectId } });
  }

  async applyProjectOps(
    projectId: string,
    body: { clientOpId: string; baseRevision: number; ops: readonly ProjectOperation[] },
  ) {
    // The same normalization as in listProjectOperationsSince, so an event has one form whether it
    // answers an own change or is fetched later.
    return normalizeProjectSyncEvent(await this.request(projects.applyOps, { params: { projectId } }, json(body)));
  }

  async listProjectOperationsSince(projectId: string, fromRevision: number, limit?: number) {
    // An undefined limit is left out of the address, which then ends in ?fromRevision=4, for
    // example.
    const query = { fromRevision, limit };
    const { events } = await this.request(projects.listOps, { params: { projectId }, query });
    return events.map(normalizeProjectSyncEvent);
  }

  createChat(body: { projectId: string; title: string }) {
    return this.request(chats.create, {}, json(body));
  }

  getChat(chatId: string) {
    return this.request(chats.get, { params: { chatId } });
  }

  listChats(projectId: string) {
    return this.request(chats.list, { query: { projectId } });
  }

  /** Of the metadata, what isn't sent stays. */
  async updateChat(chatId: string, body: { title?: string | null; metadata?: object }): Promise<void> {
    // Unlike updateProject, this sends a request even for an empty body. A null title is sent as
    // null, and an undefined one is dropped by JSON.stringify.
    await this.request(chats.update, { params: { chatId } }, json(body));
  }

  async deleteChat(chatId: string): Promise<void> {
    await this.request(chats.remove, { params: { chatId } });
  }

  loadChatMessages(chatId: string) {
    return this.request(chats.loadMessages, { params: { chatId } });
  }

  /** All messages of the chat. */
  async saveChatMessages(chatId: string, messages: readonly unknown[]): Promise<void> {
    await this.request(chats.saveMessages, { params: { chatId } }, json({ messages }));
  }

  getFeatureFlags() {
    return this.request(account.featureFlags);
  }

  getModelPresets() {
    return this.request(account.modelPresets);
  }

  /** The signed-in user's own. */
  getProfile() {
    return this.request(account.profile);
  }

  getUserSettings() {
    return this.request(account.userSettings);
  }

  async updateUserSettings(patch: AccountSettingsPatch): Promise<void> {
    await this.request(account.updateUserSettings, {}, json(patch));
  }

  getProviderKeys() {
    return this.request(account.providerKeys);
  }

  async updateProviderKey(provider: ProviderKeyProvider, apiKey: string): Promise<void> {
    await this.request(account.updateProviderKey, { params: { provider } }, json({ apiKey }));
  }

  async deleteProviderKey(provider: ProviderKeyProvider): Promise<void> {
    await this.request(account.deleteProviderKey, { params: { provider } });
  }

  postEvents(events: readonly TelemetryEvent[], settings?: RequestSettings) {
    // The body is spread last, so it replaces one that the settings may carry, while the other
    // settings pass through.
    return this.request(telemetry.events, {}, { ...settings, ...json({ events }) });
  }

  postAnalyticsEvent(event: AnalyticsEvent, settings?: RequestSettings) {
    return this.request(telemetry.analytics, {}, { ...settings, ...json(event) });
  }

  async submitSupportReport({ message, context, attachments = [] }: SupportReport): Promise<void> {
    const form = new FormData();
    form.append("message", message);
    // A form field holds text, so the context travels as a JSON string. Without a context the
    // field is absent.
    if (context) form.append("context", JSON.stringify(context));
    // Appending under the same name again adds a file and doesn't replace the one before.
    for (const file of attachments) form.append("attachments", file, file.name);
    await this.requestFormData(support.report, {}, form);
  }
}

/**
 * Stands after the class that uses it, which works because the methods run only once the module
 * has been evaluated.
 */
const json = (body: object): RequestSettings => ({ body: JSON.stringify(body) });

/** The given fields, or null when there are none. */
function fieldsOf(changes: object, isWanted = (_value: unknown) => true): object | null {
  // Undefined is dropped whatever isWanted says. Values such as 0, false and "" are kept, because
  // the test is not for truthiness.
  const fields = Object.entries(changes).filter(([, value]) => value !== undefined && isWanted(value));
  return fields.length > 0 ? Object.fromEntries(fields) : null;
}
