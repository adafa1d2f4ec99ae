/*
 * Words the figures of the storage sheet and decides when compacting is advised.
 */
import type { WalHealth } from "#storage/message-store.ts";

/** In decimal units, as disks are sold. */
export function sizeText(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(2)} GB`;
  if (bytes >= 1e6) return `${(bytes / 1e6).toFixed(1)} MB`;
  // Rounding comes after the unit is chosen, so 999,999 reads "1000 KB".
  return bytes < 1000 ? `${bytes} B` : `${Math.round(bytes / 1000)} KB`;
}

export function healthLine({ checkpointed, wal, walAfter, journal, freelist }: WalHealth): string {
  const folded = checkpointed ? ` (folded from ${sizeText(wal)} just now)` : "";
  return `Write-ahead log: ${sizeText(walAfter)}${folded} · journal ${journal} · reclaimable ${sizeText(freelist)}`;
}

export function isWorthCompacting({ db, freelist }: Pick<WalHealth, "db" | "freelist">): boolean {
  // Exactly a fifth isn't enough: 2,000,001 free bytes count for 10,000,005, which must exceed db.
  return freelist > 2_000_000 && db > 0 && freelist * 5 > db;
}
