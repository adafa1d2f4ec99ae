import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AppState } from "#app/app-state.ts";
import { Program } from "#app/program.ts";
import { build } from "#build";
import { openEventLog } from "#platform/node/event-log.ts";
import { NodePlatform } from "#platform/node/node-platform.ts";
import type { Conversation } from "#records/conversation.ts";

/** With an account, on a machine of its own. */
export async function newPhone(relay: string): Promise<{ app: AppState; stop(): Promise<void> }> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  const machine = await NodePlatform.open({ folder, eventLog: await openEventLog(folder, build) });
  const program = await Program.open(machine, { ...build, relay });
  await program.start();
  const { app } = program;
  await app.onboarding.quickStart();
  // Others can seal to an account once it has said how.
  while (!(await app.relay.fetchBundle(app.relayAccountId ?? "")).caps.includes("sealed"))
    await app.clock.sleep(100);
  const stop = async () => {
    await program.stop();
    await machine.stop();
    await rm(folder, { recursive: true, maxRetries: 3 });
  };
  return { app, stop };
}

export async function chatWith(
  app: AppState,
  { relayAccountId = "" }: Pick<AppState, "relayAccountId">,
): Promise<Conversation> {
  await app.contacts.addContact("", "", relayAccountId);
  const chat = app.conversations.byAccount(relayAccountId);
  if (!chat) throw new Error("nobody to write to");
  return chat;
}
