import usualSettings from "./build-settings.json" with { type: "json" };

/** Whoever publishes builds has a file of their own beside ours, which no later version touches. */
const ownFile = import.meta.glob<Partial<typeof usualSettings>>("./own-settings.json", {
  eager: true,
  import: "default",
});
const settings = { ...usualSettings, ...Object.values(ownFile)[0] };

/**
 * Where to reach a host in place of asking for its name, by that name. Such hosts count as public, and may have
 * a certificate of their own.
 */
export type DiallerTable = Readonly<Record<string, { address: string; port?: number; ca?: string }>>;

/** What a build was made of. The build itself puts it here. */
interface Source {
  /** The first 12 digits of its id. */
  readonly commit: string;
  readonly builtAt: string;
  /** What draws the window: "React 19.3.1". */
  readonly toolkit: string;
  /** What the program runs in: "Node.js 24.14.0". */
  readonly runtime: string;
}
declare const buildSource: Source;

/** What sets one build apart from another. Tests and `npm start` change it; nothing else names a host. */
export interface Build extends Source {
  readonly version: string;
  readonly number: number;
  readonly flavour: string;
  /** The way by which people get this build. */
  readonly rail: string;
  /** What relays are told that it runs on. They know it under no other name. */
  readonly platform: string;
  /** The machine that it runs on, as people read it: one of the names that devices are listed under. */
  readonly platformLabel: string;
  /** Where new accounts are made. Those that there are stay with their own. */
  readonly relay: string;
  /** It is this user's own one, on this computer. */
  readonly isRelayHere: boolean;
  /** When somebody has named it last. Accounts that are elsewhere are asked whether they go along. */
  readonly relayNamedAt: number;
  /** The hosts of outside services; `web` has the downloads too. None of Velmura's own is run yet, so their names lead nowhere. */
  readonly hosts: {
    readonly web: string;
    readonly directory: string;
    readonly board: string;
    /** Shows a place on a map. Only the user's own browser is ever sent there. */
    readonly maps: string;
    /** Where organisations are run. It has a second name, in front of which "www." stands. */
    readonly portal: string;
    /** The backup cloud of a region, which stands for the braces. */
    readonly cloud: string;
    /** The relay of a cell, whose id stands for the braces. Accounts are never sent to any other. */
    readonly cell: string;
    /** Where businesses book what they advertise. Both names lead there. */
    readonly ads: string;
    readonly business: string;
  };
  /** The Ed25519 key, in base64, that signs whatever Velmura downloads. */
  readonly publisherKey: string;
  /**
   * Packs that such a key has signed are taken too, since earlier versions have installed them, and a relay that hasn't been updated yet
   * serves them. Nobody has the private halves any more.
   */
  readonly formerPublisherKeys: readonly string[];
  /** Velmura's own account. Whoever wants to speak in its name needs the other half of its X25519 key, in base64. */
  readonly official: { readonly accountId: string; readonly identityKey: string };
  /** Pages that answer wherever there is an internet. They tell whether it is the relay alone that is away. */
  readonly connectivityChecks: readonly string[];
  /** Public STUN servers, on port 19302. Only a call whose relay has never named a server of its own asks them. */
  readonly stunHosts: readonly string[];
  readonly dialler: DiallerTable;
  /** Addresses of the relay's front ends, by its host: the way in when its name can't be looked up. */
  readonly frontends: Readonly<Record<string, readonly string[]>>;
  /** Whether the home asks questions by itself, on a timer. Window tests have none unless they ask for them. */
  readonly prompts: boolean;
  /** Lets tests reach the program of an open window. */
  readonly testing: boolean;
}

export const relayPort = 8471;

/**
 * By this address, people name the relay on this computer, and accounts keep it. Where another user's relay has the port, theirs has
 * another one.
 */
export const usualRelay = `http://127.0.0.1:${relayPort}`;

/** Where the call server of a relay on this computer is found by TLS. Other computers never see this name. */
export const localCallServer = { host: "calls.velmura.invalid", port: 8470 };

/** What people read of Velmura's own cloud for backups. */
export const backupCloudName = "Velmura Cloud";

export const build: Build = {
  ...buildSource,
  version: "1.0.0",
  number: settings.number,
  flavour: "beta",
  rail: "web",
  platform: "android",
  platformLabel: "Browser",
  relay: usualRelay,
  isRelayHere: true,
  relayNamedAt: 0,
  hosts: {
    web: settings.web,
    directory: "directory.velmura.invalid",
    board: "board.velmura.invalid",
    maps: "www.google.com",
    portal: "organisations.velmura.invalid",
    cloud: "cloud.{}.velmura.invalid",
    cell: "relay.{}.velmura.invalid",
    ads: "ads.velmura.invalid",
    business: "business.velmura.invalid",
  },
  publisherKey: settings.publisherKey,
  formerPublisherKeys: settings.formerPublisherKeys,
  official: {
    accountId: "261debc9-3582-4c7a-b1e9-ad97b17404c2",
    identityKey: "wD7QPfKBOow74G2HkmKve/WsRNaooTFjvDcZUkMmLUo=",
  },
  connectivityChecks: [
    "https://connectivitycheck.gstatic.com/generate_204",
    "https://www.cloudflare.com/cdn-cgi/trace",
  ],
  stunHosts: ["stun.l.google.com", "stun1.l.google.com"],
  dialler: {},
  frontends: {},
  prompts: true,
  testing: false,
};

/** The keys, in base64, of which one must have signed a pack. */
export function packKeysOf({ formerPublisherKeys, publisherKey }: Build): readonly string[] {
  return [publisherKey, ...formerPublisherKeys];
}

/** Where people read and ask about Velmura; none in a build whose names lead nowhere. */
export function websiteOf({ hosts }: Build): string | undefined {
  return hosts.board.endsWith(".invalid") ? undefined : hosts.board;
}

/** Whether the links of public posts and profiles open in a browser. They always do in Velmura. */
export function hasPublicPages({ hosts }: Build): boolean {
  return !hosts.web.endsWith(".invalid");
}

/** Where releases, packs and videos are downloaded from. Until there is a website, the relay serves them. */
export function webOriginOf({ hosts, relay }: Build): string {
  return hosts.web.endsWith(".invalid") ? new URL(relay).origin : `https://${hosts.web}`;
}

/**
 * The origins of the page on which organisations are run; people are told the first. Until it has a host of its own, it is at the
 * service that keeps the organisations.
 */
export function orgPortalsOf({ hosts }: Build, service: string): readonly string[] {
  if (!hosts.portal.endsWith(".invalid")) return [`https://${hosts.portal}`, `https://www.${hosts.portal}`];
  const { origin } = new URL(service);
  return [origin, origin.replace("//127.0.0.1:", "//localhost:")];
}

/** The backup cloud of a region. Until there is one, the relay stands in for it. */
export function backupCloudOf({ hosts, relay }: Pick<Build, "hosts" | "relay">, region: string): string {
  return hosts.cloud.endsWith(".invalid")
    ? `${new URL(relay).origin}/cloud/${region}/`
    : `https://${hosts.cloud.replace("{}", region)}/`;
}

/** The addresses for which a browser can be let in to Zidure Ads. The first is the usual one. */
export function adsOriginsOf({ hosts }: Pick<Build, "hosts">): [usual: string, business: string] {
  return [`https://${hosts.ads}`, `https://${hosts.business}`];
}

/** The host that people open for Zidure Ads. Until there is one, the relay at this address has the page. */
export function adsHostOf({ hosts }: Pick<Build, "hosts">, relay: string): string {
  return hosts.ads.endsWith(".invalid") ? new URL(relay).host : hosts.ads;
}

/** Whether the cloud for backups lies on the user's own computer, and is lost with it. */
export function isBackupCloudHere(build: Pick<Build, "hosts" | "relay">): boolean {
  return /^(127\.|\[::1\]|localhost$)/.test(new URL(backupCloudOf(build, "eu")).hostname);
}

/** The website's host, as texts and the log name it. */
export function webHostOf(build: Build): string {
  return new URL(webOriginOf(build)).host;
}

/** "1.0.0 :B438" */
export function buildLabelOf({ version, number }: Build): string {
  return `${version} :B${number}`;
}

/** What tickets and reviews are signed with. */
export function buildLabelFullFor({ platformLabel }: Build, label: string): string {
  return `Velmura ${label} - ${platformLabel}`;
}

/** The line by which anybody can check what a build was made of. */
export function attestationLine({ commit, toolkit, runtime, rail, builtAt }: Build, version: string): string {
  return [
    `Velmura ${version}`,
    `commit ${commit}`,
    toolkit,
    runtime,
    `rail ${rail}`,
    `built ${builtAt}`,
  ].join(" · ");
}
