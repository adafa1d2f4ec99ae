/*
 * Describes the places reached over a network protocol or a Google sign-in: how each is offered,
 * named and asked for. A field's `key` ties it all together: the form stores what was typed under
 * it, and `title` and `detail` read the same key back from the settings. Secret fields are split
 * off by `filledIn`, so they don't appear among those settings. The rows are spread into the map
 * in `place-kinds.ts`, where their order here becomes the order of the offers in each section.
 */
import type { Words } from "#ui/language/lang.ts";
import { largestMail } from "./destinations/email-destination.ts";
import { GoogleDriveAuth } from "./destinations/google-drive.ts";
import type { PlaceSettings } from "./place.ts";
import type { PlaceField, PlaceSetup } from "./place-form.ts";
import type { PlaceKind } from "./place-kind.ts";

/** What the form says of every server of the user's own. */
function ownServerIntro(device: string): Words {
  return `Backups go to your own server, sealed with your 12 words, so it holds a file it cannot open. The details stay on this ${device}, in its keychain.`;
}

const serverField: PlaceField = { key: "host", label: "Server", hint: "nas.example.org", keyboard: "url" };
/**
 * `initial` only fills the form when the preset has no value for the key, so a saved folder wins
 * over it.
 */
const folderField: PlaceField = { key: "dir", label: "Folder on the server", initial: "Velmura Backups" };
/**
 * The number is given as text, because settings and form entries are strings.
 */
const port = (initial: string): PlaceField => ({ key: "port", label: "Port", keyboard: "numeric", initial });

const inTheClear = "Without TLS the password travels in the clear (the backup itself is still sealed).";

/** Servers of the user's own, their mailbox, and their Drive. */
export const serverKinds: readonly (readonly [kind: string, row: PlaceKind])[] = [
  [
    "sftp",
    {
      offer: { section: "server", title: "SFTP", subtitle: "Any Linux server or NAS with SSH" },
      icon: "dns",
      // `||` rather than `??`, since a field left blank is stored as an empty string, not left
      // out.
      title: ({ host }) => `${host || "Server"} · SFTP`,
      detail: loginDetail,
      // Three secrets make `filledIn` store one JSON object under the keys `pw`, `key` and `pass`.
      // With only a key pasted it holds `key` and an empty `pass`, but no `pw`. `missingFrom`
      // looks at the first two secrets to see whether there is a password or a key, so these two
      // have to stay ahead of the passphrase.
      setup: (_, device) => ({
        title: "SFTP",
        intro: ownServerIntro(device),
        fields: [
          serverField,
          port("22"),
          { key: "user", label: "User name" },
          { key: "pw", label: "Password", hint: "or leave empty and paste a key below", secret: true },
          {
            key: "key",
            label: "Private key (optional)",
            secret: true,
            lines: 4,
            hint: "Paste the whole key file, as it is",
          },
          { key: "pass", label: "Key passphrase (optional)", secret: true },
          folderField,
        ],
      }),
    },
  ],
  [
    "webdav",
    {
      offer: {
        section: "server",
        title: "WebDAV",
        subtitle: "Nextcloud, ownCloud, Synology, QNAP and most NAS boxes",
      },
      icon: "dns",
      title: ({ url = "" }) => `${(URL.canParse(url) && new URL(url).host) || "Server"} · WebDAV`,
      detail: ({ url = "" }) => url,
      // The only secret here is stored as the bare text, not as JSON as for SFTP. The same holds
      // for the S3, FTP and email forms.
      setup: (_, device) => ({
        title: "WebDAV",
        intro: ownServerIntro(device),
        fields: [
          {
            key: "url",
            label: "Folder address",
            keyboard: "url",
            hint: "https://cloud.example.org/dav/backups/",
            warning: (url) => (/^http:/i.test(url.trim()) ? inTheClear : undefined),
          },
          { key: "user", label: "User name" },
          { key: "pw", label: "Password (or app password)", secret: true },
        ],
      }),
    },
  ],
  [
    "s3",
    {
      offer: {
        section: "server",
        title: "S3-compatible storage",
        subtitle: "AWS S3, Backblaze B2, Cloudflare R2, Wasabi, MinIO",
      },
      icon: "dns",
      title: ({ bucket }) => `${bucket || "Bucket"} · S3`,
      // Filtering leaves no stray separator when the endpoint or the prefix is empty.
      detail: ({ endpoint = "", prefix }) => [endpoint, prefix].filter(Boolean).join(" · "),
      // None of the labels contains "optional", so `missingFrom` asks for all six. The
      // organisation's own storage is also kept under this kind, with the same setting names, so
      // `title` and `detail` above serve it too; renaming a key here means renaming it in
      // `OrgBackupRule`.
      setup: (_, device) => ({
        title: "S3-compatible storage",
        intro: ownServerIntro(device),
        fields: [
          { key: "endpoint", label: "Endpoint", hint: "https://s3.example.org", keyboard: "url" },
          { key: "region", label: "Region", initial: "us-east-1" },
          { key: "bucket", label: "Bucket" },
          { key: "prefix", label: "Folder in the bucket", initial: "velmura/" },
          { key: "access", label: "Access key ID" },
          { key: "pw", label: "Secret access key", secret: true },
        ],
      }),
    },
  ],
  [
    "ftp",
    {
      offer: {
        section: "server",
        title: "FTPS / FTP",
        subtitle: "An FTP server, over TLS when it offers it",
      },
      icon: "dns",
      // Only an explicit "0" reads as plain FTP; a place without the setting is shown as FTPS, in
      // line with the switch being on at first.
      title: ({ host, tls }) => `${host || "Server"} · ${tls === "0" ? "FTP" : "FTPS"}`,
      detail: loginDetail,
      setup: (_, device) => ({
        title: "FTPS / FTP",
        intro: ownServerIntro(device),
        fields: [
          serverField,
          port("21"),
          { key: "user", label: "User name" },
          { key: "pw", label: "Password", secret: true },
          folderField,
        ],
        switches: [
          {
            key: "tls",
            title: "Use TLS (FTPS)",
            initial: true,
            warnsOff: true,
            subtitle: (on) => (on ? "The password and the file travel encrypted." : inTheClear),
          },
        ],
      }),
    },
  ],
  [
    "email",
    {
      unlisted: true,
      offer: {
        section: "mail",
        title: "Email, on a schedule",
        subtitle:
          "Sent through your own mail account. Up to 18 MB a message; above that, the chats go without their media.",
      },
      icon: "mailOutline",
      title: ({ to = "" }) => `Email · ${to}`,
      // The limit comes from the destination's constant, while the offer and the intro spell it
      // out in words, so a change of the limit concerns those texts as well.
      detail: ({ host = "" }) => `Through ${host} · up to ${largestMail} MB`,
      setup: () => ({
        title: "Email",
        intro:
          "Backups are emailed through your own mail account; nothing passes through Velmura. Gmail and most providers need an app password for this (Gmail: Google Account → Security → App passwords). A message carries up to 18 MB; above that the chats go without their media.",
        fields: [
          { key: "to", label: "Send backups to", hint: "you@example.org", keyboard: "email" },
          { key: "host", label: "Mail server (SMTP)", hint: "smtp.example.org", keyboard: "url" },
          port("587"),
          {
            key: "user",
            label: "Your mail address (sign-in)",
            hint: "you@example.org",
            keyboard: "email",
          },
          { key: "pw", label: "Password or app password", secret: true },
        ],
        switches: [
          {
            key: "ssl",
            title: "TLS from the start (port 465)",
            initial: false,
            subtitle: () =>
              "Off: STARTTLS (port 587). Either way the connection is encrypted, or nothing is sent.",
          },
        ],
      }),
    },
  ],
  [
    "drive",
    {
      icon: "addToDrive",
      title: () => "Google Drive",
      detail: () => 'A "Velmura Backups" folder; Velmura sees only its own files',
      // With no `offer`, this row is left out by `offeredKinds`. It has no fields either: access
      // comes from the sign-in, not from anything typed into the form.
      setup: (): PlaceSetup => ({
        title: "Google Drive",
        intro:
          "Google asks you to sign in and to allow Velmura a folder of its own in your Drive. Velmura can see only the files it makes there, never anything else in your Drive.",
        // Undefined means success and a text is the message for the user. Only a falsy result
        // becomes that message; if `connect` rejects, the error goes on to the caller.
        signIn: async () =>
          (await GoogleDriveAuth.connect())
            ? undefined
            : "Google Drive was not allowed. Tap Check and add to try again.",
      }),
    },
  ],
];

function loginDetail({ dir = "", host = "", port = "", user = "" }: PlaceSettings): string {
  return `${user}@${host}:${port} ${dir}`.trim();
}
