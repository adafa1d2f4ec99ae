import type { Platform } from "#platform/platform.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import type { BackupDestination } from "./destination.ts";
import type { PlaceSettings } from "./place.ts";
import type { PlaceSetup } from "./place-form.ts";

/** One way of keeping backups. What the user reads of it stands in its row; `destinationFor` knows how it is reached. */
export interface PlaceKind {
  readonly icon: IconName;
  title(settings: PlaceSettings): string;
  detail(settings: PlaceSettings): string;
  /** `isCloudHere`: Velmura's own cloud lies on this computer. */
  setup(preset: PlaceSettings, device: string, isCloudHere: boolean): PlaceSetup;
  /** Nobody can look there for backups, as in a mailbox. */
  readonly unlisted?: boolean;
  /** Its row where the user chooses a kind. Those without one are offered in another way, or not at all. */
  readonly offer?: KindOffer;
}

/** "server" is one of the user's own. */
export interface KindOffer {
  readonly section: "server" | "mail";
  readonly title: string;
  readonly subtitle: Words;
}

/** The key by which a server is known again. */
export interface ServerKey {
  /** As it is kept with the place's settings. */
  readonly pin: string;
  /** As servers show it themselves. */
  readonly shown: string;
}

/** What a destination may be built from, besides the place's settings. */
export interface DestinationNeeds {
  readonly platform: Platform;
  /** The place's own, such as a password. */
  readonly secret?: string | undefined;
  /** The chains that this device sends. Nothing for a place that is only tried, maybe while one of them is on its way there. */
  readonly ownChains?: ReadonlySet<string> | undefined;
  /** Velmura's own, in the place's region. Only a device with the words can reach it. */
  readonly cloud?: BackupDestination | undefined;
  /** Asks the user whether they know the server that has this key. Without it no new server is trusted. */
  readonly trustHostKey?: ((key: ServerKey) => Promise<boolean>) | undefined;
}
