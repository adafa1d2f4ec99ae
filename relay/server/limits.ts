import { totalmem } from "node:os";

/** What one relay takes. Tests lower it. */
export interface Limits {
  /** The largest item that can be sent at all, and in one request. */
  mediaBytes: number;
  oneRequestBytes: number;
  /** The largest report of abuse. */
  reportBytes: number;
  /** The largest body of any other request. */
  callBytes: number;
  envelopeLength: number;
  batchSize: number;
  groupSize: number;
  /** Once there are so many, nobody can sign up. */
  accounts: number;
  devices: number;
  /** By connection, where nobody knows who sends. For a group, each member counts. */
  envelopesPerMinute: number;
  /** By line, for each account and for everybody who has none. */
  callsPerMinute: number;
  /** By account. */
  linksPerMinute: number;
  turnCredentialsPerMinute: number;
  /** Ports that the TURN server holds for callers, in all and for each account. */
  turnAllocations: number;
  turnAllocationsEach: number;
  callTicketsPerMinute: number;
  /** People whom the call server serves, in all and in one call. */
  callGuests: number;
  callGuestsEach: number;
  /** What one line may take of each second of the relay's thread, while another one is connected. */
  lineThreadMs: number;
  /** What all connections together may hold in memory. Beyond it, the line that holds most loses some of its own. */
  heldBytes: number;
  /** By line, which a whole school may share: new accounts, and what only matters now, such as typing. */
  accountsPerHour: number;
  signsPerMinute: number;
  /** By line, for each profile or community, in a day: requests to talk, requests to join, and posts. */
  publicRequestsPerDay: number;
  communityJoinsPerLine: number;
  publicPostsPerLine: number;
  /** By network, for each post that is advertised: devices that count in a day as having seen or opened it. */
  broadcastMarksPerNetwork: number;
  /** By line: whatever is sent to the support board. */
  boardPostsPerMinute: number;
  /** What the support board keeps in all, and what it takes from one network in a day. */
  boardBytes: number;
  boardBytesPerDay: number;
  /** Proof of work that strangers have to do, in zero bits. */
  workBits: number;
  /** Blinded phone numbers, for each account and day. */
  signaturesPerDay: number;
  /** By line, in a day: how often somebody has many numbers signed, and how often the one or two that a newcomer has. */
  lookupsPerLine: number;
  ownNumbersPerLine: number;
  /** Anonymous tokens for the public side, by account. */
  attuneTokensPerDay: number;
  hypeTokensPerWeek: number;
  /** By line: coins of the wallet that are signed. */
  coinsPerMinute: number;
  /** By line: new profiles on the public side. */
  publicProfilesPerMinute: number;
  /** By anonymous token: posts and uploads. */
  publicWritesPerMinute: number;
  /** What one key may post and upload on the public side, and what one profile takes from others than its staff. */
  publicPostsPerHour: number;
  publicUploadsPerHour: number;
  publicPostsPerDay: number;
  /** By line: new organisations, and codes that somebody looks up. */
  orgTriesPerMinute: number;
  /** So many people who want no more of something that is advertised end it, at least. */
  dampensToStop: number;
  /** Whom a community takes. A new key comes sealed to each of them, and all of that has to fit into `callBytes`. */
  communityMembers: number;
  communityRequests: number;
  /** Unused invite codes of a community. */
  communityCodes: number;
  /** So many members' reports take a community's post out of view. */
  communityReports: number;
  /** What a Conductor gets of each payment, in percent, and from how many Velm on it would be paid out. */
  communityShare: number;
  communityPayout: number;
  /** Requests to talk that wait for the owner of one profile. */
  publicRequestsEach: number;
  /** The backup cloud, by key: its calls, its largest backup, and all that it keeps in a region. */
  cloudCallsPerMinute: number;
  cloudBackupBytes: number;
  cloudBytesEach: number;
  /** By line: new backups and profiles. */
  cloudWritesPerMinute: number;
  /** What one line into the internet takes of the free disk in a day; messages count apart from the rest. */
  diskShare: number;
  /** What stays free on the disk, by what is brought: new accounts count as files. */
  backupsSpareBytes: number;
  filesSpareBytes: number;
  messagesSpareBytes: number;
}

export const usualLimits: Limits = {
  mediaBytes: 2_000_000_000,
  oneRequestBytes: 50_000_000,
  reportBytes: 50_000_000,
  callBytes: 1_000_000,
  envelopeLength: 1_000_000,
  batchSize: 600,
  groupSize: 2000,
  accounts: Number.POSITIVE_INFINITY,
  devices: 16,
  envelopesPerMinute: 120_000,
  callsPerMinute: 3000,
  linksPerMinute: 10,
  turnCredentialsPerMinute: 60,
  turnAllocations: 2000,
  turnAllocationsEach: 100,
  callTicketsPerMinute: 60,
  callGuests: 500,
  callGuestsEach: 128,
  lineThreadMs: 300,
  // Enough for 25,000 devices that only wait, where there are 4 GB. A container may have less than its machine.
  heldBytes: Math.min(4_000_000_000, totalmem(), process.constrainedMemory() || totalmem()) / 4,
  accountsPerHour: 300,
  signsPerMinute: 3000,
  publicRequestsPerDay: 100,
  communityJoinsPerLine: 300,
  publicPostsPerLine: 500,
  broadcastMarksPerNetwork: 100,
  boardPostsPerMinute: 20,
  boardBytes: 2_000_000_000,
  boardBytesPerDay: 50_000_000,
  workBits: 0,
  signaturesPerDay: 2000,
  lookupsPerLine: 100,
  ownNumbersPerLine: 600,
  attuneTokensPerDay: 3000,
  hypeTokensPerWeek: 3,
  coinsPerMinute: 1000,
  publicProfilesPerMinute: 20,
  publicWritesPerMinute: 60,
  publicPostsPerHour: 60,
  publicUploadsPerHour: 120,
  publicPostsPerDay: 10_000,
  orgTriesPerMinute: 60,
  dampensToStop: 20,
  communityMembers: 5000,
  communityRequests: 1000,
  communityCodes: 500,
  communityReports: 3,
  communityShare: 80,
  communityPayout: 500,
  publicRequestsEach: 1000,
  cloudCallsPerMinute: 600,
  cloudBackupBytes: 80_000_000_000,
  cloudBytesEach: 200_000_000_000,
  cloudWritesPerMinute: 60,
  diskShare: 0.9,
  backupsSpareBytes: 2_000_000_000,
  filesSpareBytes: 500_000_000,
  messagesSpareBytes: 100_000_000,
};
