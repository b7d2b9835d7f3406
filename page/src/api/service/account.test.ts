import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "./testing/index.ts";

let service: ServiceProgram;
let studio: Studio;
beforeAll(async () => {
  service = await startServiceProgram();
  studio = await signInStudio(service);
});
afterAll(() => stopServiceProgram(service));

it("keeps settings and a chat's facts key by key", async () => {
  const { api, user } = studio;
  expect(await api.getUserSettings()).toEqual({ settings: null });
  await api.updateUserSettings({ selected_model: "openai/gpt-6-luna" });
  await api.updateUserSettings({ byok_openai_enabled: true });
  expect((await api.getUserSettings()).settings).toMatchObject({
    user_id: user.id,
    selected_model: "openai/gpt-6-luna",
    byok_openai_enabled: true,
    byok_google_enabled: null,
  });

  const { chat } = await api.bootstrapProject();
  await api.updateChat(chat.id, { metadata: { pinned: true } });
  await api.updateChat(chat.id, { metadata: { agentTaskList: [] }, title: "Bass" });
  expect(await api.getChat(chat.id)).toMatchObject({ title: "Bass", metadata: { pinned: true, agentTaskList: [] } });
  await api.deleteChat(chat.id);
  await expect(api.getChat(chat.id)).rejects.toMatchObject({ status: 404 });
});

it("answers everybody's own profile to them alone", async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), "corvane-profiles-"));
  const first = await startServiceProgram({ dataFolder });
  const [mara, other] = [await signInStudio(first), await signInStudio(first, crypto.randomUUID())];
  expect(await mara.api.getProfile()).toEqual({ profile: null });
  await first.stop();

  const row = { full_name: "Mara Lind", avatar_url: null };
  const db = new DatabaseSync(join(dataFolder, "service.db"));
  db.prepare("INSERT INTO profiles (id, full_name) VALUES (?, ?)").run(mara.user.id, row.full_name);
  db.close();
  const second = await startServiceProgram({ dataFolder });
  const again = (user: { id: string }) => signInStudio(second, user.id);
  expect(await (await again(mara.user)).api.getProfile()).toEqual({ profile: row });
  expect(await (await again(other.user)).api.getProfile()).toEqual({ profile: null });
  expect((await fetch(`${second.url}/agent/profile`)).status).toBe(401);
  await stopServiceProgram(second);
});

it("keeps reports and counts on this machine", async () => {
  const { api } = studio;
  const attachments = [new File(["log"], "../../escape.txt")];
  await api.submitSupportReport({ message: "It hums", context: { a: 1 }, attachments });
  const [report] = readdirSync(join(service.dataFolder, "reports"));
  const files = readdirSync(join(service.dataFolder, "reports", report)).sort();
  expect(files).toEqual(["1-.._.._escape.txt", "context.json", "message.txt"]);

  const event = { eventType: "played", projectId: null, metadata: {}, sessionId: null, timestamp: "" };
  expect(await api.postEvents([event])).toEqual({ success: true, stored: 1 });
  const beacon = (origin: Record<string, string>, body: object) =>
    fetch(`${service.url}/agent/events`, { method: "POST", headers: origin, body: JSON.stringify(body) });
  const page = { Origin: "http://app.corvaneapp.localhost" };
  expect((await beacon(page, { events: [event] })).status).toBe(200);
  expect((await beacon(page, { events: [{ text: "x".repeat(70_000) }] })).status).toBe(413);
  expect((await beacon({}, { events: [event] })).status).toBe(401);
  expect(readFileSync(join(service.dataFolder, "events.jsonl"), "utf8").trim().split("\n")).toHaveLength(2);
});

it("has release notes and the pages that the studio links to", async () => {
  const notes = await (await fetch(`${service.url}/docs/release-notes/0.1.0.json`)).json();
  expect(notes).toMatchObject({ version: "0.1.0", url: "/docs/release-notes#v0-1-0" });
  expect(await (await fetch(`${service.url}/docs/release-notes`)).text()).toContain('id="v0-1-0"');
  for (const path of ["/docs", "/docs/shortcuts", "/account"]) expect((await fetch(service.url + path)).ok).toBe(true);
});
