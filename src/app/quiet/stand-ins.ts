/*
 * Builds the services that a quiet session gets instead of the machine's own. Requests that would
 * reach the network are rejected with the gate's noNetwork error and backup work with
 * "not-available", while many plain questions get an empty or negative answer. Calls about the
 * camera, sound outputs, room for an installation and the permission for notices go on to the real
 * machine. Files and jobs come from quietFiles, and secrets stay in the given map, from which only
 * shared keys are also written to the real store.
 */
import type { Build } from "#build";
import { PlatformError, type Secrets } from "#platform/platform.ts";
import { EventLog } from "#storage/event-log.ts";
import { quietFiles } from "./quiet-files.ts";
import { noNetwork, type QuietGate, type StandIns } from "./quiet-gate.ts";

interface Given {
  build: Build;
  /** The folder of the account's files. */
  root: string;
  /** All that the key store seems to hold. */
  texts: Map<string, string>;
  /** The keys whose changes reach the real key store too. */
  shared: ReadonlySet<string>;
}

const nothing = async () => {};
/**
 * A function, so that each call gets its own rejected promise; one made at loading would count as
 * an unhandled rejection before anyone asked.
 */
const offline = () => Promise.reject(noNetwork());
const noBackups = () => Promise.reject(new PlatformError("not-available", "there is nothing to back up"));

/** A machine without a network, which forgets what it is told and has a log that begins now. */
export function standInsFor(gate: QuietGate, { build, root, shared, texts }: Given) {
  const { background, clock, device, installer, net, notices, rtc, secrets } = gate.machine;
  const { files, jobs } = quietFiles(gate.machine.files, gate.machine.jobs, root);
  const { language, name: machine } = device;
  const eventLog = EventLog.inMemory({ build, clock, files, language, machine, sourceOf: () => undefined });
  return {
    eventLog,
    files,
    jobs,
    log: eventLog.log,
    secrets: secretsIn(texts, secrets, shared),
    backupFolders: {
      synced: async () => [],
      passFor: offline,
      make: offline,
      tryWriting: offline,
      list: offline,
      store: offline,
      fetch: offline,
      readStart: offline,
      remove: offline,
    },
    archives: {
      write: noBackups,
      read: noBackups,
      restore: noBackups,
      keepState: noBackups,
      manifest: noBackups,
      writeDelta: noBackups,
      openForeign: noBackups,
      chainIn: async () => undefined,
    },
    vault: { put: async () => false, all: async () => [], remove: nothing },
    http: { send: offline, webSocket: offline, client: async (how) => gate.clientWith(how) },
    net: {
      dial: offline,
      lookUp: offline,
      connect: offline,
      listen: offline,
      interfaces: async () => [],
      isMetered: async () => undefined,
      follow: nothing,
      // Called on its own object, as are the other calls that are passed on, so that the method
      // keeps its `this`.
      ownRelay: () => net.ownRelay(),
    },
    servers: { sftp: offline, mail: offline },
    rtc: {
      available: rtc.available,
      capture: (wanted) => rtc.capture(wanted),
      nextCamera: (camera, format) => rtc.nextCamera(camera, format),
      captureScreen: () => rtc.captureScreen(),
      openServerLink: offline,
      canRecord: false,
      record: offline,
      playThrough: (output) => rtc.playThrough(output),
      outputs: () => rtc.outputs(),
      microphoneOf: (output) => rtc.microphoneOf(output),
      followOutputs: (change) => rtc.followOutputs(change),
      // Throws at the call itself, unlike the entries with `offline`, which give back a rejected
      // promise.
      connect() {
        throw noNetwork();
      },
    },
    tasks: { schedule: nothing, cancel: nothing, cancelAll: nothing, attend: nothing },
    installer: {
      install: offline,
      dropped: () => installer.dropped(),
      hasRoom: () => installer.hasRoom(),
    },
    handedFiles: { follow: nothing, take: async () => ({ files: [], folders: 0 }) },
    contacts: {
      canRead: async () => false,
      readAll: async () => undefined,
      canKeepCards: async () => false,
      keepCards: async () => "failed",
    },
    background: { status: () => background.status(), allow: nothing },
    notices: {
      // A getter, so that an answer the user gives later is seen; a copied value would stay as it
      // was when this object was built.
      get allowed() {
        return notices.allowed;
      },
      get refused() {
        return notices.refused;
      },
      ask: () => notices.ask(),
      isShown: async () => false,
      show: nothing,
      cancel: nothing,
      cancelAll: nothing,
      follow: nothing,
    },
  } satisfies StandIns;
}

/**
 * Works directly on the caller's map, so whoever else holds that map sees each write and removal.
 */
function secretsIn(texts: Map<string, string>, real: Secrets, shared: ReadonlySet<string>): Secrets {
  return {
    readAll: async () => [...texts],
    read: async (key) => texts.get(key),
    async write(key, text) {
      // The real store comes first: if it fails, the caller gets the error and the map keeps its
      // old text, so the two don't drift apart.
      if (shared.has(key)) await real.write(key, text);
      texts.set(key, text);
    },
    // Not even a shared one, or deleting the identity here would clear the count of wrong PINs.
    remove: async (key) => void texts.delete(key),
  };
}
