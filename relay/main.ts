/*
 * Reads the command line and does one thing with it: prints the help, carries out a single task on
 * the relay's folder, or, when no task is named, starts the relay and keeps it running. The tasks
 * work on the folder directly and print what they return. Options that need checking go through
 * small functions that either return a checked value or end the program through giveUp, so the
 * relay starts only after they have passed. Errors from the tasks and from the start meet in one
 * catch, which words the expected ones for whoever runs the program.
 */
import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import { parentPort } from "node:worker_threads";
import { localCallServer, relayPort } from "#build";
import { asText, readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { notedRelayPort, relayFolder } from "#platform/node/files/data-home.ts";
import { listBoard, printPost } from "./board/print-board.ts";
import { replyToTicket } from "./board/replies.ts";
import type { CallServerOptions } from "./call-server/call-server.ts";
import { copyRelay } from "./copies/copy.ts";
import { putBackRelay } from "./copies/put-back.ts";
import type { NumberRule } from "./discovery/number-check.ts";
import { shippedFolder } from "./downloads/published-files.ts";
import { orgStaff } from "./orgs/staff.ts";
import { Relay } from "./relay.ts";
import { isFull } from "./server/disk/database.ts";
import { usualLimits } from "./server/limits.ts";
import { counted } from "./server/printed.ts";
import { Unable } from "./server/unable.ts";
import type { TurnService } from "./turn/turn.ts";
import { zidureCommands, zidureLists } from "./zidure/commands.ts";
import { zidureStaff } from "./zidure/staff.ts";

/**
 * The commands for the public side are written out here by hand, while the parser takes their
 * names from zidureCommands. A new command there needs its lines here as well.
 */
const usage = `npm run relay -- [options]

  --port PORT    listen on this port
  --host HOST    listen on this address. Velmura speaks to other computers only through TLS, so something that
                 does has to stand in front, on this machine, and to say in x-forwarded-for who asks
  --turn-address HOST
                 where callers reach this machine by UDP, when that isn't --host
  --turn URL --turn-secret FILE
                 send callers to this TURN server in place of the relay's own; see relay/turn/README.md
  --calls-from N send calls of N people or more over the relay's call server; 0 has none. See relay/call-server/README.md
  --call-url URL where callers on other computers reach that server, as wss://relay.example.org
  --livekit FILE send them to a LiveKit server in its place
  --data DIR     keep everything in this folder
  --accounts N   take no new accounts once there are so many. Those that are there, and their new devices, come in
  --work BITS    let strangers prove so much work before they register or send
  --verify FILE  have accounts in India prove a mobile number; see relay/discovery/README.md
  --name NAME    what the ticket screen calls this relay's support board
  --no-zidure    close the public side: profiles, posts and all that people do with them
  --no-orgs      take no new organisations; see relay/orgs/README.md

These end when they are done, and the relay may be running:

  --copy FOLDER  add a copy of all that the relay keeps to those in there. The latest seven stay, and the newest of each
                 month for a year. What two of them have in common takes room once
  --put-back FOLDER
                 put the newest copy in there back, or the one that is named. Stop the relay first
  --board        list the board's tickets, reviews and reports, the newest first
  --board NAME   print one of them whole
  --reply TICKET --note TEXT
                 reply to a ticket, by the name that --board gives it. It is read at /support.html on your relay
  --zidure       print what was reported on the public side, who asks for a verified mark, and what is advertised
  --remove-post HANDLE/POST
                 remove a post from the public side
  --give-mark HANDLE
                 verify a profile, as it asked. First open the page that --zidure shows, and look for the code
  --refuse-mark HANDLE --note TEXT
                 don't, and say why
  --open PART, --close PART
                 open a part of the public side that is closed at first: "ads" lets businesses sign in to Zidure Ads,
                 "broadcasts" lets them book, and "wallet" is the wallet for Velm, with which members pay for
                 communities
  --top-up VELM  print a code that adds so many Velm to the first wallet that uses it
  --grant HANDLE --credit N
                 let a business book for so many more devices; --credit=-N takes them back
  --approve BOOKING
                 let a booking run. First read its post, which --zidure shows
  --refuse BOOKING --note TEXT
                 don't, and say why
  --stop BOOKING end one that runs. What it didn't reach goes back to the credit
  --orgs         print the organisations that people have work accounts with
  --pause-org=ID, --resume-org=ID
                 let nothing change in an organisation for a while`;

/**
 * This runs before the try below, so an option that isn't listed ends the program with the
 * parser's own error and not through giveUp.
 */
const {
  values,
  positionals: [post],
} = parseArgs({
  allowPositionals: true,
  options: {
    port: { type: "string" },
    host: { type: "string", default: "127.0.0.1" },
    data: { type: "string", default: relayFolder() },
    "turn-address": { type: "string" },
    turn: { type: "string", multiple: true },
    "turn-secret": { type: "string" },
    "calls-from": { type: "string", default: "4" },
    "call-url": { type: "string" },
    livekit: { type: "string" },
    accounts: { type: "string" },
    work: { type: "string", default: "0" },
    verify: { type: "string" },
    name: { type: "string", default: "local" },
    copy: { type: "string" },
    "put-back": { type: "string" },
    board: { type: "boolean", default: false },
    reply: { type: "string" },
    "no-zidure": { type: "boolean", default: false },
    zidure: { type: "boolean", default: false },
    ...Object.fromEntries(Object.keys(zidureCommands).map((name) => [name, { type: "string" } as const])),
    note: { type: "string", default: "" },
    credit: { type: "string", default: "" },
    "no-orgs": { type: "boolean", default: false },
    orgs: { type: "boolean", default: false },
    "pause-org": { type: "string" },
    "resume-org": { type: "string" },
    // Beside an application: takes over as soon as the relay that has the port ends.
    "stand-by": { type: "boolean", default: false },
    help: { type: "boolean", default: false },
  },
});

/** On the usual files it is where the applications of this user look for it. */
const notedPort = values.data === relayFolder() ? notedRelayPort() : undefined;
/**
 * A port on the command line wins over the noted one, and the noted one over the usual one.
 */
const ownPort = Number(values.port ?? notedPort ?? relayPort);

/** Why a folder can't be written to. */
const closed = /^(EACCES|EPERM|EROFS|SQLITE_CANTOPEN.*|SQLITE_READONLY.*)$/;

/**
 * The parser leaves out options that have no default and weren't given, so being in values means
 * being named. When two commands are named, the one that comes first in zidureCommands is carried
 * out and the other is ignored.
 */
const command = Object.entries(zidureCommands).find(([name]) => name in values);

// The first branch that matches is the only one that runs, so their order decides between options
// given together: --copy with --board copies and lists nothing. The relay itself starts only when
// none of them matches.
try {
  // Since --board is a flag without a value, the NAME after it arrives as a positional argument.
  // Nothing else takes one, so a stray word ends the program here before any task begins.
  if (post && !values.board) giveUp(`The relay has no use for "${post}". See: npm run relay -- --help`);
  if (values.help) console.log(usage);
  else if (values.copy !== undefined)
    console.log(await copyRelay(resolve(values.data), resolve(values.copy)));
  else if (values["put-back"] !== undefined)
    console.log(await putBackRelay(resolve(values.data), resolve(values["put-back"])));
  else if (values.board) for (const line of board(resolve(values.data))) console.log(line);
  else if (values.reply !== undefined)
    console.log(replyToTicket(resolve(values.data), values.reply, values.note));
  else if (values.orgs || values["pause-org"] || values["resume-org"])
    for (const line of await decideOnOrgs()) console.log(line);
  else if (values.zidure || command) for (const line of await decide()) console.log(line);
  else await run();
} catch (error) {
  const { code = "", path } = error as NodeJS.ErrnoException;
  if (error instanceof Unable) giveUp(error.message);
  // With --copy the target comes first, as that is where the copy is written. Without it both
  // entries are the data folder.
  const folders = [values.copy ?? values.data, values.data].map((folder) => resolve(folder));
  if (isFull(error)) giveUp(`There is no room left on the disk that has ${folders[0]}.`);
  // The path in the error tells which folder is meant: with data in /a and the copy in /b, a path
  // of /a/x picks /a. An error without a path, or with one outside both, falls back to the first.
  const folder = folders.find((folder) => path?.startsWith(folder)) ?? folders[0];
  if (closed.test(code))
    giveUp(`${path ?? folder} is closed to this user. To open it: sudo chown -R "$USER" ${folder}`);
  // What nobody expected keeps its stack trace.
  throw error;
}

function board(folder: string): string[] {
  return post ? printPost(folder, post) : listBoard(folder);
}

/** What whoever runs the relay does on the public side. */
async function decide(): Promise<string[]> {
  const folder = resolve(values.data);
  if (!zidureStaff.isIn(folder)) return giveUp(`There is no public side in ${folder}.`);
  // Plain --zidure comes here. Together with a command it adds nothing, because the command is
  // carried out in place of the lists.
  if (!command) return await zidureLists(folder);
  const [name, carryOut] = command;
  // The names of these commands are added to the options at run time, so the type of values
  // doesn't know them.
  const what = (values as Readonly<Record<string, unknown>>)[name];
  // A command may return one line or several, and flat makes a list of either.
  return [await carryOut(folder, String(what), { note: values.note, credit: values.credit })].flat();
}

function decideOnOrgs(): Promise<string[]> {
  const { data, "pause-org": paused, "resume-org": resumed } = values;
  const folder = resolve(data);
  if (paused) return orgStaff.pause(folder, paused);
  return resumed ? orgStaff.resume(folder, resumed) : orgStaff.list(folder);
}

async function run(): Promise<void> {
  const relay = await start();
  if (!values["stand-by"]) console.log(`The relay is at ${relay.url} and ${storyOf(relay)}`);
  relay.look();
  // A relay that stands by installs no signal handlers and prints no line of its own.
  if (values["stand-by"]) return;
  let isStopping = false;
  const stop = async () => {
    // npm passes on what the terminal has already sent, and a second signal mustn't break the stop off.
    if (isStopping) return;
    // Set before the wait, so that a signal that arrives while the relay is still stopping already
    // finds it.
    isStopping = true;
    await relay.stop();
    process.exit();
  };
  // Without a handler, these signals would end the process at once, before relay.stop had
  // finished.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, stop);
}

/** Tells whoever runs it when its folder isn't the one that they mean, or is missing. */
function storyOf({ accounts }: Relay): string {
  const folder = resolve(values.data);
  const { count, since } = accounts;
  // No date means that there are no accounts to tell of, which is also how a mistyped --data shows
  // itself.
  if (since === undefined) return `begins anew in ${folder}, without any account`;
  const month = new Date(since).toLocaleDateString("en-GB", { month: "long", year: "numeric" });
  return `goes on in ${folder}: ${counted(count, "account")}, since ${month}`;
}

async function start(): Promise<Relay> {
  const folder = resolve(values.data);
  const turn = { turnAddress: values["turn-address"], turnService: namedTurnService() };
  const options = {
    port: ownPort,
    host: values.host,
    folder,
    boardName: values.name,
    numberRule: namedNumberRule(),
    publicSide: !values["no-zidure"],
    newOrgs: !values["no-orgs"],
    ...turn,
    callServer: namedCallServer(),
    shippedFolder,
  };
  const limits = { workBits: Number(values.work), accounts: mostAccounts() };
  // Goes round again only while standing by for a taken port. Any other failure leaves the loop,
  // through giveUp or as a thrown error. The options were checked above, so a wrong one is told
  // before the port is tried.
  for (;;) {
    try {
      return await Relay.start({ ...options, limits });
    } catch (error) {
      const { code, syscall } = error as NodeJS.ErrnoException;
      if (code === "EADDRINUSE" && values["stand-by"]) await sleep(500);
      else if (code === "EADDRINUSE") giveUp(`Port ${ownPort} is taken. Another relay may be running there.`);
      else if (code === "EACCES" && syscall === "listen")
        giveUp(`The system keeps port ${ownPort} for itself. On Windows, that mostly ends with a restart.`);
      else throw error;
    }
  }
}

function namedNumberRule(): NumberRule | undefined {
  const file = values.verify;
  if (!file) return undefined;
  // A file that can't be read counts as empty text, so it ends in the same message as one that
  // lacks its fields.
  const written = readJsonObject(orNone(() => readFileSync(file, "utf8")) ?? "");
  const [number = "", secret = "", escrowPub = "", kind, region] = [
    written?.number,
    written?.secret,
    written?.escrowPub,
    written?.kind,
    written?.region,
  ].map(asText);
  if (region !== undefined && region !== "in") giveUp(`The "region" in ${file} can only be "in".`);
  // The number is 3 to 15 digits with an optional plus: +123 passes, 12 and "123 456" don't. The
  // key is measured after decoding, so it is the 32 bytes that count and not the length of the
  // text.
  if (/^\+?\d{3,15}$/.test(number) && secret && readBase64(escrowPub)?.length === 32)
    return { number, secret, escrowPub, kind, region };
  return giveUp(`${file} must have a "number", a "secret" and an "escrowPub" of 32 bytes.`);
}

function mostAccounts(): number {
  const { accounts } = values;
  if (accounts === undefined) return usualLimits.accounts;
  // Takes one to nine plain digits. Number alone would also let through "1e3", "-5" or an empty
  // text, which would become 0.
  return /^\d{1,9}$/.test(accounts) ? Number(accounts) : giveUp("--accounts takes a number.");
}

function namedCallServer(): CallServerOptions | undefined {
  const { "calls-from": least, "call-url": url, livekit: file } = values;
  const from = Number(least);
  // Zero is settled first, so --call-url and --livekit aren't even looked at when call servers are
  // turned off.
  if (from === 0) return undefined;
  // Text that isn't a number becomes NaN and fails here, as do 1 and 2.5.
  if (!Number.isInteger(from) || from < 2) giveUp("--calls-from takes 0, or a number from 2 on.");
  if (url && !isServerUrl(url)) giveUp("--call-url takes a URL such as wss://relay.example.org.");
  // Applications on this computer look for it beside the usual port only.
  const isUsual = ownPort === relayPort;
  const port = isUsual ? localCallServer.port : 0;
  // On another port, applications wouldn't find a local call server by themselves. So there is
  // none unless a URL or a LiveKit file says where callers should go.
  if (!isUsual && !url && !file) return undefined;
  if (!file) return { from, port, url };
  const written = readJsonObject(orNone(() => readFileSync(file, "utf8")) ?? "");
  const [at = "", name = "", secret = ""] = [written?.url, written?.key, written?.secret].map(asText);
  if (isServerUrl(at) && name && secret) return { from, port, service: { url: at, name, secret } };
  return giveUp(`${file} must have a "url" that begins with wss://, a "key" and a "secret".`);
}

function isServerUrl(url: string): boolean {
  // Allows a host and perhaps a port, but nothing after them: even a single slash at the end
  // fails. The pattern alone would accept a host with a space in it, which canParse turns down.
  return URL.canParse(url) && /^wss:\/\/[^/]+$/.test(url);
}

/** The secret comes in a file, since everybody on a machine can read a program's arguments. */
function namedTurnService(): TurnService | undefined {
  const { turn: urls, "turn-secret": file } = values;
  if (!urls && !file) return undefined;
  if (!urls || !file) giveUp("--turn and --turn-secret go together.");
  if (!urls.every((url) => /^turns?:/.test(url))) giveUp("--turn takes a URL such as turn:example.org:3478.");
  // Trimming drops the line break that editors put at the end of a file, which would otherwise
  // become part of the secret.
  const secret = orNone(() => readFileSync(file, "utf8").trim());
  return secret ? { urls, secret } : giveUp(`There is no secret in ${file}.`);
}

/**
 * The return type never lets callers go on as if the check had passed: after it, the compiler
 * treats the value as present and valid.
 */
function giveUp(why: string): never {
  // Beside an application, that says it.
  if (parentPort) parentPort.postMessage(why);
  console.error(why);
  // In a worker thread this ends that thread alone, so the application around it goes on.
  process.exit(1);
}
