/** What a backup is called wherever it is kept: the time in UTC, and the id of its chain. */
export const backupName = /^velmura-backup-(\d{12}|\d{14})(?:-[0-9a-f]{8})?\.velmura$/;
