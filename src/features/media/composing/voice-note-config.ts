import type { SoundFormat } from "#platform/platform.ts";

/** What every device records voice in, and so can play. */
export const voiceNoteConfig: SoundFormat = { bitRate: 32_000, sampleRate: 24_000, channels: 1 };
