/*
 * Turns a saved place into the object that speaks with it. The place's `kind` picks a builder from
 * a map, and that builder combines the place's settings `s` with what the caller hands in. A cloud
 * destination is the exception: the caller has to bring it ready made. An unknown kind and a
 * missing cloud destination both end in a `BackupDestError` with the code "config", thrown at once
 * and not through a promise.
 */
import { backupCloudName } from "#build";
import { BackupDestError, type BackupDestination } from "./destination.ts";
import { DriveDestination } from "./destinations/drive-destination.ts";
import { EmailDestination } from "./destinations/email-destination.ts";
import { FtpDestination } from "./destinations/ftp-destination.ts";
import { S3Destination } from "./destinations/s3-destination.ts";
import { SftpDestination } from "./destinations/sftp-destination.ts";
import { WebDavDestination } from "./destinations/webdav-destination.ts";
import { FolderDestination } from "./folder-destination.ts";
import type { BackupPlace } from "./place.ts";
import type { DestinationNeeds } from "./place-kind.ts";

type Build = (place: BackupPlace, given: DestinationNeeds) => BackupDestination;

/**
 * Serves five kinds, so it passes `kind` on. A missing path becomes an empty string, while a
 * missing `pass` stays undefined.
 */
const folder: Build = ({ kind, s }, { ownChains, platform }) =>
  new FolderDestination(platform.backupFolders, kind, { path: s.path ?? "", pass: s.pass }, ownChains);

const destinations = new Map<string, Build>([
  ["cloud", (_, { cloud }) => cloud ?? refuseWithoutWords()],
  ["folder", folder],
  ["icloud_folder", folder],
  ["gdrive_folder", folder],
  ["onedrive_folder", folder],
  ["dropbox_folder", folder],
  ["sftp", ({ s }, given) => new SftpDestination(given.platform, s, given)],
  ["webdav", ({ s }, given) => new WebDavDestination(given.platform, s, given)],
  ["s3", ({ s }, given) => new S3Destination(given.platform, s, given)],
  ["ftp", ({ s }, given) => new FtpDestination(given.platform, s, given)],
  ["email", ({ s }, { platform, secret }) => new EmailDestination(platform, s, secret)],
  ["drive", (_, { platform }) => new DriveDestination(platform)],
]);

/** Speaks with every kind of server, so the window loads this file only when it reaches for a backup. */
export function destinationFor(place: BackupPlace, given: DestinationNeeds): BackupDestination {
  // Kinds match exactly: "s3" is found, "S3" is not. A Map also has no inherited keys, so a kind
  // such as "constructor" finds nothing.
  const build = destinations.get(place.kind);
  if (!build) throw new BackupDestError("config", `Unknown backup place (${place.kind}).`);
  return build(place, given);
}

/**
 * Returning `never` lets this stand after `??` without widening the builder's result type.
 */
function refuseWithoutWords(): never {
  throw new BackupDestError(
    "config",
    `This device has no recovery phrase to make the ${backupCloudName} key from.`,
  );
}
