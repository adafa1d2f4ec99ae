/*
 * Checks what a device does when the relay says that its account has moved to another cell or was
 * deleted. For the move, a proxy plays the new cell in front of the same relay, so both know the
 * same accounts. For deletion, one device deletes the account and the others learn of it as they
 * connect; the tests then look at what is left on them and count the backups in the relay's cloud
 * store.
 */
import { request as ask } from "node:http";
import { connect } from "node:net";
import { expect, test } from "vitest";
import { build } from "#build";
import { hours, minutes } from "#test/clock.ts";
import { linkedTo } from "#test/linked.ts";
import { phones } from "#test/phone.ts";
import { servePublic } from "#test/servers/server.ts";

/** A cell that has all that the relay at the address has. `instead` answers sign-ins in its place. */
async function cellWith(relayUrl: () => URL, instead: () => { status: number; body: object } | undefined) {
  const cell = await servePublic((request, response) => {
    const { headers, method, url = "" } = request;
    // Asked anew at each request, so a test can change the answer while the cell runs. With
    // undefined, sign-ins go on to the relay like the rest.
    const own = url.includes("/login") ? instead() : undefined;
    if (own) {
      response.writeHead(own.status).end(JSON.stringify(own.body));
      return;
    }
    const onward = ask(new URL(url, relayUrl()), { headers, method: method ?? "GET" }, (answer) => {
      response.writeHead(answer.statusCode ?? 500, answer.headers);
      answer.pipe(response);
    });
    request.pipe(onward.on("error", () => response.destroy()));
  }, "cell12.velmura.invalid");
  // Node hands upgrade requests to this event and not to the handler above, so the app's channel
  // needs its own way through, as plain bytes in both directions.
  cell.server.on("upgrade", ({ rawHeaders, url }, socket, head) => {
    const { hostname, port } = relayUrl();
    const onward = connect(Number(port), hostname).on("error", () => socket.destroy());
    // `rawHeaders` is a flat list in which names and values alternate: "Host", "x" becomes the
    // line "Host: x".
    const headers = rawHeaders.map((text, index) => (index % 2 ? `${text}\r\n` : `${text}: `)).join("");
    onward.write(`GET ${url} HTTP/1.1\r\n${headers}\r\n`);
    // These bytes came along with the handshake and are already read, so they have to go out
    // before the pipes start.
    onward.write(head);
    socket
      .on("error", () => onward.destroy())
      .pipe(onward)
      .pipe(socket);
  });
  return cell;
}

test("an account that was moved to another cell goes on there, and nowhere else", async () => {
  // The phone needs the dialler of the cell when it is made, and its relay's address is known only
  // afterwards. That is why the cell takes functions.
  let relayUrl = "";
  let answer: { status: number; body: object } | undefined;
  const { dialler } = await cellWith(
    () => new URL(relayUrl),
    () => answer,
  );
  const hosts = { ...build.hosts, cell: "{}.velmura.invalid" };
  const [phone] = await phones(1, { registered: true, build: { dialler, hosts } });
  relayUrl = phone.relay.url;
  const home = phone.app.connection.relayUrl;
  const moveTo = async (endpoint: string, times = 1) => {
    phone.relay.test.answer("/api/me", 421, { error: "account_moved", endpoint }, { times });
    phone.app.connection.disconnect();
    await phone.app.connection.connectChannel();
    await phone.clock.settle();
    return [phone.app.connection.relayUrl, phone.app.connection.relayErrorText];
  };
  // The first has a good label under another domain, the second a number with a leading zero. In
  // the third, a URL would take all before the @ for a user name and connect to "else".
  for (const stranger of ["cell12.else.invalid", "cell01.velmura.invalid", "cell12.velmura.invalid@else"])
    expect(await moveTo(stranger)).toEqual([home, "The relay named a home this app does not know."]);
  await phone.clock.skip(minutes(1));
  expect(phone.app.connection.channelJoined).toBe(true);
  const unreached = expect.stringMatching(/^Could not reach your account's new home: /);
  answer = { status: 200, body: { account_id: "somebody-else", token: "theirs" } };
  expect(await moveTo("cell12.velmura.invalid")).toEqual([home, unreached]);
  answer = { status: 503, body: {} };
  // Scheme, path and capitals are stripped, so this host is accepted and only the sign-in fails.
  // The first of the two answers is used up by that; the second is left for the later try, which
  // succeeds once `answer` is undefined.
  expect(await moveTo("HTTPS://Cell12.velmura.invalid/api", 2)).toEqual([home, unreached]);
  answer = undefined;
  await phone.clock.skip(minutes(1));
  expect(phone.app.connection.channelJoined).toBe(true);
  // No answer names the cell any more, so the address must come from the store.
  await phone.restart();
  expect([phone.app.connection.relayUrl, phone.app.connection.channelJoined]).toEqual([
    "https://cell12.velmura.invalid",
    true,
  ]);
});

test("an account that was deleted on another device leaves this one, which says so and keeps its others", async () => {
  const [phone] = await phones(1, { registered: true });
  const other = await phone.another();
  const gone = other.app.accounts.accountsOnPhone[0]?.slot ?? "";
  await other.app.accounts.addAccountFromSignedIn();
  await other.register();
  const second = other.app.relayAccountId;
  await other.app.accounts.switchToAccount(gone);
  await other.clock.settle();
  expect(await phone.app.accounts.deleteAccountEverywhere()).toBeUndefined();
  await other.clock.skip(minutes(5));
  const { identity, onboarding, relayAccountId } = other.app;
  expect([identity, relayAccountId, onboarding.freshStartNotice]).toEqual([undefined, undefined, true]);
  expect(other.app.accounts.accountsOnPhone).toMatchObject([{ accountId: second }]);
});

test("backups of an account that is deleted without its words go, and those of the next one from these words stay", async () => {
  const [phone] = await phones(1, { registered: true });
  const words = phone.app.onboarding.recoveryPhrase.join(" ");
  const late = [await phone.another(), await linkedTo(phone)];
  for (const device of late) await device.stop();
  const kept = () => phone.relay.cloud.store.all("SELECT name FROM backups").length;
  const backUp = async () => {
    const { places, run } = phone.app.backups;
    await places.addBackupPlace("cloud", { region: "eu" });
    // A backup that fails gives a falsy value instead of the count, so rows from before can't pass
    // for it.
    return (await run.backupNow()) && kept();
  };
  expect(await backUp()).toBe(1);
  const linked = await linkedTo(phone);
  await phone.clock.jump(hours(73));
  expect(await linked.app.accounts.deleteAccountEverywhere()).toBeUndefined();
  await phone.clock.skip(minutes(1));
  expect([phone.app.onboarding.onboarded, kept()]).toEqual([false, 0]);

  const mayBeNew = async () => true;
  expect(await phone.app.recovery.restoreFromPhrase(words, { mayBeNew })).toBeUndefined();
  phone.app.onboarding.completeOnboarding();
  await phone.clock.settle();
  expect(await backUp()).toBe(1);
  // Both were off during the deletion and hear of it only now, when the same words already have a
  // new account with one backup. A device that holds the words must ask for such an account before
  // it wipes, or the count would fall from 1 to 0.
  for (const device of late) {
    await device.start();
    await device.clock.skip(minutes(1));
    expect([device.app.identity, kept()]).toEqual([undefined, 1]);
  }
});

test("a busy relay leaves no backups behind of a deleted account", async () => {
  const [phone] = await phones(1, { registered: true });
  await phone.app.backups.places.addBackupPlace("cloud", { region: "eu" });
  await phone.app.backups.run.backupNow();
  const linked = await linkedTo(phone);
  await phone.clock.jump(hours(73));
  // A failed sign-in doesn't tell whether the words have a new account. The device then has to
  // leave everything as it is and connect again later; if it went on without wiping, the backup
  // would stay for good.
  phone.relay.test.answer("/api/login/challenge", 503, {}, { times: 1 });
  expect(await linked.app.accounts.deleteAccountEverywhere()).toBeUndefined();
  await phone.clock.skip(minutes(5));
  const kept = phone.relay.cloud.store.all("SELECT name FROM backups");
  expect([phone.app.identity, kept]).toEqual([undefined, []]);
});
