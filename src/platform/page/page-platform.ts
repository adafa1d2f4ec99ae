import type { EventLog } from "#storage/event-log.ts";
import type { BridgeEnd } from "../bridge/bridge-end.ts";
import { standIn } from "../bridge/stand-in.ts";
import type { MessageStores, Modems, RowFiles } from "../bridge/surface.ts";
import type { Admission } from "../bridge/wire.ts";
import { MachineClock } from "../clock.ts";
import { logError } from "../log-error.ts";
import type { Platform, Remote, Telephony } from "../platform.ts";
import { pageBiometrics } from "./biometrics.ts";
import { pageCameras } from "./codecs/cameras.ts";
import { PageCodeReader } from "./codecs/code-reader.ts";
import { pageFacePhotos } from "./codecs/face-photos.ts";
import { pageMicrophone } from "./codecs/microphone.ts";
import { PageSafetyRunner } from "./codecs/safety-runner.ts";
import { PageSeals } from "./codecs/seals.ts";
import { pageVideos } from "./codecs/videos.ts";
import { pagePasskeys } from "./credentials.ts";
import { pageDesk } from "./desk.ts";
import { PageDisplay } from "./display.ts";
import { pageFiles } from "./files.ts";
import { pageFront } from "./front.ts";
import { pageHandedFiles } from "./handed-files.ts";
import { pageLocator } from "./locator.ts";
import { PageNotices } from "./notices/page-notices.ts";
import { pagePictures } from "./pictures.ts";
import { pagePower } from "./power.ts";
import { PageRtc } from "./rtc/page-rtc.ts";
import { pageSpeaker } from "./speaker.ts";
import { pageSpeech } from "./speech.ts";
import { workerTicks } from "./ticks.ts";

/** The machine as a page has it: what a browser does well, and the host's answers for the rest. */
export function pagePlatform(
  bridge: BridgeEnd,
  { key, facts }: Admission,
): Platform & { rest(): void; stop(comesBack: boolean): void } {
  const { ticks, stop } = workerTicks();
  const stores = bridge.remote<Remote<MessageStores>>("messageStores");
  const rowFiles = bridge.remote<Remote<RowFiles>>("rowFiles");
  const eventLog = bridge.remote<Remote<EventLog>>("eventLog");
  const files = pageFiles(bridge.remote("files", facts.files), key);
  const seals = new PageSeals();
  const modems = bridge.remote<Modems>("modems");
  let telephony: Telephony | undefined;
  const lookForModem = () =>
    modems.present().then(
      (present) => {
        telephony = present ? modems : undefined;
      },
      () => {},
    );
  // Not awaited: a service that hangs must not hold up the start. The screens that need it open later.
  void lookForModem();
  // After a login it may be found late, or it is plugged in while the window stays open.
  const unfollow = pageFront.follow(() => pageFront.inFront && lookForModem());
  const notices = new PageNotices(bridge.remote("hostNotices"));
  const log: Platform["log"] = (category, event, fields) => {
    // The log lives in the host, so a line is lost when the host is gone.
    eventLog.log(category, event, fields).catch(() => {});
  };
  return {
    can: {
      notify: PageNotices.possible,
      clipboard: true,
      share: "share" in navigator,
      install: facts.canInstall,
    },
    device: {
      ...facts.device,
      get language() {
        return navigator.language;
      },
    },
    clock: new MachineClock(ticks, (error) => logError(log, "timer", error)),
    files,
    exports: bridge.remote("exports"),
    backupFolders: bridge.remote("backupFolders"),
    streams: bridge.remote("streams"),
    secrets: bridge.remote("secrets"),
    vault: bridge.remote("vault"),
    passkeys: pagePasskeys,
    biometrics: pageBiometrics(bridge.remote("fingerReader")),
    http: bridge.remote("http"),
    net: bridge.remote("net"),
    servers: bridge.remote("servers"),
    jobs: bridge.remote("jobs"),
    seals,
    archives: bridge.remote("archives"),
    tasks: bridge.remote("tasks"),
    installer: bridge.remote("installer"),
    deepLinks: bridge.remote("deepLinks"),
    handedFiles: pageHandedFiles(bridge.remote("handedFiles")),
    notices,
    doNotDisturb: bridge.remote("doNotDisturb"),
    contacts: bridge.remote("contacts"),
    background: bridge.remote("background"),
    desk: pageDesk(bridge.remote("browser"), bridge.remote("clipboard")),
    pictures: pagePictures,
    codeReader: () => new PageCodeReader(),
    facePhotos: pageFacePhotos,
    videos: pageVideos,
    cameras: pageCameras,
    safetyRunner: new PageSafetyRunner(files),
    get telephony() {
      return telephony;
    },
    microphone: pageMicrophone,
    rtc: new PageRtc(bridge.remote("callServers"), files),
    speaker: pageSpeaker(bridge.remote("computerSounds")),
    ...(pageSpeech && { speech: pageSpeech }),
    locator: pageLocator(bridge.remote("geoClue")),
    power: pagePower(bridge.remote("power")),
    front: pageFront,
    display: new PageDisplay(),
    messageStore: (...which) => soon(stores.of(...which)),
    rowFile: (...which) => soon(rowFiles.of(...which)),
    log,
    eventLog,
    rest: () => notices.rest(),
    stop(comesBack) {
      if (!comesBack) notices.stop();
      unfollow();
      seals.stop();
      stop();
    },
  };
}

/** Stands for a store that is still being opened. Calls wait until it is open. */
function soon<Store extends object>(opened: Promise<Store>): Store {
  // A failure reaches the callers of the store, and must not count as unhandled until then.
  opened.catch(() => {});
  return standIn(async (name, args) => {
    const store = (await opened) as Record<string, (...args: unknown[]) => Promise<unknown>>;
    return store[name]?.(...args);
  });
}
