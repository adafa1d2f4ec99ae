/*
 * Runs the app without a browser, in this process, on a temporary folder that serves as the
 * phone's disk. A history is written into its database from outside, so the phone is switched off
 * for that and on again afterwards. Callers have to call stop, which also deletes the folder.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AppState } from "#app/app-state.ts";
import { Program } from "#app/program.ts";
import { build } from "#build";
import { openEventLog } from "#platform/node/event-log.ts";
import { NodePlatform } from "#platform/node/node-platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { writeHistory } from "./history/history.ts";

/** With an account, on a machine of its own, and with as many messages in 100 chats. */
export async function newPhone(
  relay: string,
  { messages = 0 } = {},
): Promise<{ app: AppState; stop(): Promise<void> }> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  let phone = await switchOn(folder, relay);
  await phone.program.app.onboarding.quickStart();
  if (messages > 0) {
    const { slot, storeBoot } = phone.program.app;
    // The key and the folder are read while the program still runs, since the history has to be
    // written with the same key.
    const key = (await storeBoot.dbKeyFor()) ?? "";
    const { support } = phone.machine.files;
    await switchOff(phone);
    writeHistory({ folder: support, key, slot, messages, chats: 100 });
    phone = await switchOn(folder, relay);
  }
  // Taken only now, because switching on again makes a new program, and the app of the first one
  // has stopped.
  const { app } = phone.program;
  // Others can seal to an account once it has said how.
  while (!(await app.relay.fetchBundle(app.relayAccountId ?? "")).caps.includes("sealed"))
    await app.clock.sleep(100);
  // Removal is tried again up to three times, as files may stay busy for a moment after the stop.
  const stop = async () => {
    await switchOff(phone);
    await rm(folder, { recursive: true, maxRetries: 3 });
  };
  return { app, stop };
}

async function switchOn(folder: string, relay: string) {
  const machine = await NodePlatform.open({ folder, eventLog: await openEventLog(folder, build) });
  const program = await Program.open(machine, { ...build, relay });
  await program.start();
  return { machine, program };
}

/**
 * The reverse of switching on: the program stops first, while the machine it runs on still works.
 */
async function switchOff({ machine, program }: Awaited<ReturnType<typeof switchOn>>): Promise<void> {
  await program.stop();
  await machine.stop();
}

/**
 * Adds the other account as a contact, then looks up the conversation that this made.
 */
export async function chatWith(
  app: AppState,
  { relayAccountId = "" }: Pick<AppState, "relayAccountId">,
): Promise<Conversation> {
  await app.contacts.addContact("", "", relayAccountId);
  const chat = app.conversations.byAccount(relayAccountId);
  if (!chat) throw new Error("nobody to write to");
  return chat;
}
