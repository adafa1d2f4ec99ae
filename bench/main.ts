/*
 * Runs the measurements that the command line names, or all of them if it names none. A table
 * links each name to a function, and withRig builds a fresh set of folder, platform, relay and
 * browser around each call and takes it down afterwards. The names are checked before anything
 * starts. The measurements run strictly one after another, so they never compete for the processor
 * or the disk.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { build } from "#build";
import { openEventLog } from "#platform/node/event-log.ts";
import { NodePlatform } from "#platform/node/node-platform.ts";
import { Relay } from "#relay/relay.ts";
import { chromiumOptions } from "#test/velmura.ts";
import { benchProofs, benchReport } from "./board.ts";
import { benchBridge } from "./bridge.ts";
import { benchCalls } from "./calls/calls.ts";
import { benchGroupCalls } from "./calls/group-calls.ts";
import { benchRecordings } from "./calls/recordings.ts";
import { benchDeviceSync, benchLocalTransport } from "./device-sync.ts";
import { benchDiagnostics } from "./diagnostics.ts";
import { benchDiscovery } from "./discovery.ts";
import { benchFilm } from "./film.ts";
import { benchForwarding } from "./forwarding.ts";
import { benchGroups } from "./groups.ts";
import { benchArchive } from "./history/archive.ts";
import { benchBackupUploads } from "./history/backup-uploads.ts";
import { benchBackups } from "./history/backups.ts";
import { benchData } from "./history/data.ts";
import { benchHistory } from "./history/history.ts";
import { benchSearching } from "./history/searching.ts";
import { benchIncoming } from "./incoming.ts";
import { benchMedia } from "./media.ts";
import { benchMoves } from "./moves.ts";
import { benchNotifications } from "./notifications.ts";
import { benchOrganisations } from "./organisations.ts";
import { benchPeers } from "./peers.ts";
import { benchPeople } from "./people.ts";
import { benchQuiet } from "./quiet.ts";
import { benchReactions } from "./reactions.ts";
import { benchRelay } from "./relay.ts";
import { benchRest } from "./rest.ts";
import { benchBurst, benchFanOut } from "./sending.ts";
import { benchNotebooks, benchStart } from "./start.ts";
import { benchUpdate } from "./update.ts";
import { benchWake } from "./wake.ts";
import { benchChats } from "./window/chats.ts";
import { benchConversation } from "./window/conversation.ts";
import { benchFirstLoad } from "./window/first-load.ts";
import { benchPhotos } from "./window/photos.ts";
import { benchSession } from "./window/session.ts";
import { benchSettings } from "./window/settings.ts";
import { benchCommunities } from "./zidure/communities.ts";
import { benchFlashes } from "./zidure/flashes.ts";
import { benchFollowing } from "./zidure/following.ts";
import { benchPublicFeeds } from "./zidure/public-feeds.ts";
import { benchPublicState } from "./zidure/public-state.ts";
import { benchPublicClips, benchPublicVaro } from "./zidure/public-varo.ts";
import { benchPublicFlashes, benchPublicWindow } from "./zidure/public-window.ts";
import { benchPublicWriting } from "./zidure/public-writing.ts";
import { benchWallet } from "./zidure/wallet.ts";

/** What a measurement may use. Each gets its own, so that it measures the same alone as after the others. */
interface Rig {
  /** The address of a running relay. */
  relay: string;
  /**
   * Launched for this one measurement and closed by withRig, so a measurement has to close only
   * what it opens itself.
   */
  browser: Browser;
  /**
   * Keeps its files in the temporary folder, which is deleted after the measurement. Nothing
   * written through it lasts until the next one.
   */
  machine: NodePlatform;
}

/** `npm run bench` runs them all, `npm run bench -- chats start` those that it names. */
const measurements: Record<string, (rig: Rig) => Promise<void>> = {
  // The key is the name to type. Entries without an arrow function get the whole rig, the others
  // pick what their function takes. The order here is also the order in which they run.
  session: ({ browser }) => benchSession(browser),
  relay: benchRelay,
  history: ({ machine }) => benchHistory(machine),
  searching: ({ relay, browser }) => benchSearching(relay, browser),
  media: ({ machine }) => benchMedia(machine),
  recordings: ({ relay, browser, machine }) => benchRecordings(relay, browser, machine),
  film: ({ browser, machine }) => benchFilm(browser, machine),
  bridge: ({ relay, browser, machine }) => benchBridge(relay, browser, machine),
  incoming: ({ relay, browser, machine }) => benchIncoming(relay, browser, machine),
  burst: ({ relay }) => benchBurst(relay),
  forwarding: ({ relay }) => benchForwarding(relay),
  discovery: benchDiscovery,
  feeds: benchPublicFeeds,
  following: benchFollowing,
  varo: ({ browser }) => benchPublicVaro(browser),
  clips: ({ browser }) => benchPublicClips(browser),
  public: ({ browser }) => benchPublicWindow(browser),
  // A name needn't resemble its function: this one leads to the public flashes, while "flashes"
  // further down is a different measurement.
  watching: ({ browser }) => benchPublicFlashes(browser),
  notifications: ({ browser }) => benchNotifications(browser),
  communities: benchCommunities,
  marks: ({ relay }) => benchPublicState(relay),
  writing: ({ relay, browser }) => benchPublicWriting(relay, browser),
  // Uses nothing of the rig, as "moves" doesn't either, yet withRig still builds and removes one
  // for it.
  wallet: () => benchWallet(),
  proofs: benchProofs,
  report: benchReport,
  groups: ({ relay }) => benchGroups(relay),
  // Shares its module with "burst", but needs a browser as well.
  devices: ({ relay, browser }) => benchFanOut(relay, browser),
  sync: ({ relay, browser }) => benchDeviceSync(relay, browser),
  lan: ({ machine }) => benchLocalTransport(machine),
  start: ({ relay, browser }) => benchStart(relay, browser),
  notebooks: ({ relay, browser }) => benchNotebooks(relay, browser),
  quiet: ({ relay, browser }) => benchQuiet(relay, browser),
  moves: () => benchMoves(),
  peers: ({ relay, browser }) => benchPeers(relay, browser),
  load: ({ relay, browser }) => benchFirstLoad(relay, browser),
  rest: ({ relay, browser }) => benchRest(relay, browser),
  diagnostics: ({ relay, browser }) => benchDiagnostics(relay, browser),
  chats: ({ relay, browser }) => benchChats(relay, browser),
  people: ({ relay, browser }) => benchPeople(relay, browser),
  archive: ({ relay }) => benchArchive(relay),
  orgs: ({ browser }) => benchOrganisations(browser),
  settings: ({ relay, browser }) => benchSettings(relay, browser),
  // Gets only the path of the documents folder, not the platform itself.
  update: ({ browser, machine }) => benchUpdate(browser, machine.files.documents),
  wake: ({ relay, browser, machine }) => benchWake(relay, browser, machine),
  conversation: ({ relay, browser, machine }) => benchConversation(relay, browser, machine),
  photos: ({ relay, browser }) => benchPhotos(relay, browser),
  flashes: ({ relay, browser }) => benchFlashes(relay, browser),
  reactions: ({ relay, browser }) => benchReactions(relay, browser),
  data: ({ relay, browser }) => benchData(relay, browser),
  calls: ({ relay, browser }) => benchCalls(relay, browser),
  groupCalls: ({ relay, browser }) => benchGroupCalls(relay, browser),
  backups: ({ relay, browser }) => benchBackups(relay, browser),
  uploads: ({ browser }) => benchBackupUploads(browser),
};

/**
 * Taken from the table, so a new entry there can be asked for and shows up in the message below
 * without further work.
 */
const known = Object.keys(measurements);
/**
 * The first two arguments are the Node program and this script, so the names start at the third.
 */
const asked = process.argv.slice(2);
/**
 * All names are checked up front. A mistyped second name thus stops the run at once, and not after
 * the first measurement has taken its time.
 */
const unknown = asked.filter((name) => !known.includes(name));
if (unknown.length > 0) {
  console.error(`There is no measurement "${unknown[0]}". There are: ${known.join(", ")}.`);
  // The exit code tells a calling script that nothing was measured.
  process.exit(1);
}

// Goes through the table and not through the arguments. So "chats start" runs start first, as it
// stands higher in the table, and a name given twice still runs once. A measurement that throws
// ends the whole run, after its rig has been taken down.
for (const [name, measure] of Object.entries(measurements)) {
  if (asked.length === 0 || asked.includes(name)) await withRig(measure);
}

async function withRig(measure: (rig: Rig) => Promise<void>): Promise<void> {
  // The system adds random characters to this prefix, so two runs at the same time get different
  // folders.
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  const machine = await NodePlatform.open({ folder, eventLog: await openEventLog(folder, build) });
  // No group writes 300,000 envelopes a minute but this one, and waiting for the next minute is no measurement.
  const limits = { envelopesPerMinute: 1e9 };
  // Port 0 lets the system choose a free one, so a relay that already runs on this computer isn't
  // in the way. The address is known only once it has started, and measurements take it from
  // relay.url. Its data lies inside the temporary folder and goes with it.
  const relay = await Relay.start({ port: 0, folder: join(folder, "relay"), limits });
  const browser = await chromium.launch(chromiumOptions());
  try {
    // The await matters: without it the finally block would close everything while the measurement
    // still runs.
    await measure({ relay: relay.url, browser, machine });
  } finally {
    // Takes things down from the outside in, also after a failure, whose error still reaches the
    // caller. The browser goes first, as its pages may still talk to the relay.
    await browser.close();
    await relay.stop();
    await machine.stop();
    // Comes last, since the relay and the platform keep their files in there until they have
    // stopped. The folder isn't empty, so it can only be removed with all that it holds.
    await rm(folder, { recursive: true });
  }
}
