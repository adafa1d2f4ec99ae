/*
 * Ends the database threads of a running account from outside and checks that messages sent
 * afterwards still arrive and are kept. `watchThreads` swaps the `Worker` class for one that notes
 * each new thread by name.
 */
import { syncBuiltinESMExports } from "node:module";
import threads, { type Worker } from "node:worker_threads";
import { expect, onTestFinished, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { friends } from "#test/friends.ts";

/** The threads that begin from now on, by the names of their files. */
function watchThreads(): Map<string, Worker> {
  const begun = new Map<string, Worker>();
  const { Worker } = threads;
  const use = (next: typeof Worker) => {
    threads.Worker = next;
    // Carries the swap over to modules that import `Worker` by name.
    syncBuiltinESMExports();
  };
  onTestFinished(() => use(Worker));
  use(
    new Proxy(Worker, {
      construct(kind, [file, ...more]) {
        const worker = Reflect.construct(kind, [file, ...more]);
        // "/x/rows-thread.js" is kept as "rows-thread"; a later thread of that name takes its
        // place.
        begun.set(String(file).replace(/^.*[\\/]|\.js$/g, ""), worker);
        return worker;
      },
    }),
  );
  return begun;
}

test("when the thread of a database ends by itself, the account goes on with another", async () => {
  const { a, b, atA, atB } = await friends();
  const begun = watchThreads();
  // Threads begun before the watch aren't in the map, hence the restart.
  await b.restart();
  for (const name of ["rows-thread", "store-thread"]) {
    await begun.get(name)?.terminate();
    await a.app.outgoing.sendMessage(atA, name);
    await a.clock.skip(minutes(1));
  }
  // Loading after a restart shows that both messages were stored.
  await b.restart();
  await b.app.chatHistory.loadWindow(b.app.conversations.byId(atB.contact.id) ?? atB);
  const texts = b.app.conversations.byId(atB.contact.id)?.messages.map(({ text }) => text);
  expect(texts).toEqual(["rows-thread", "store-thread"]);
});
