/*
 * Turns the raw reports of a connection into the few figures that the network meter, the screen
 * share and the mesh need. Reports are picked by type, and by kind where sound and video must be
 * kept apart, and then their fields are read as numbers. A field that no report has stays
 * undefined for the meter, but becomes 0 in the other figures.
 */
import type { CallNetReading } from "#net/health/call-net-meter.ts";
import type { RtcReport, TrackKind } from "#platform/rtc.ts";

/** What the statistics of a connection say about its sound. */
export function readingOf(reports: readonly RtcReport[]): CallNetReading {
  const heard = reportsOn(reports, "inbound-rtp", "audio");
  // These are the peer's reports on the sound that this side sends.
  const sent = reportsOn(reports, "remote-inbound-rtp", "audio");
  const trips = [
    ...numbers(sent, "roundTripTime"),
    ...numbers(reports.filter(isPathInUse), "currentRoundTripTime"),
  ];
  // The last report counts. A value of 64 becomes 0.25, while anything up to 1 is kept as a
  // fraction.
  const fraction = numbers(sent, "fractionLost").at(-1);
  return {
    lost: total(heard, "packetsLost"),
    received: total(heard, "packetsReceived"),
    roundTrip: trips.length > 0 ? Math.max(...trips) : undefined,
    // Some stacks count it in 256ths, as it travels.
    remoteLoss: fraction !== undefined && fraction > 1 ? fraction / 256 : fraction,
    reportedAt: numbers(sent, "timestamp").at(-1),
  };
}

export function videoFramesEncoded(reports: readonly RtcReport[]): number {
  return total(reportsOn(reports, "outbound-rtp", "video"), "framesEncoded") ?? 0;
}

/** Milliseconds, percent of the packets that were to come, and bytes since the connection began. */
export function meshFiguresOf(reports: readonly RtcReport[]) {
  const incoming = reports.filter(({ type }) => type === "inbound-rtp");
  // Per stream, so that a bad one isn't hidden by the others: 5 lost and 95 received give 5. A
  // stream without packets gives 0 instead of NaN.
  const losses = incoming.map((report) => {
    const lost = total([report], "packetsLost") ?? 0;
    const received = total([report], "packetsReceived") ?? 0;
    return lost + received > 0 ? (lost * 100) / (lost + received) : 0;
  });
  const trips = numbers(reports.filter(isPathInUse), "currentRoundTripTime");
  const outgoing = reports.filter(({ type }) => type === "outbound-rtp");
  return {
    rtt: Math.round(Math.max(0, ...trips) * 1000),
    loss: Math.max(0, ...losses),
    sent: total(outgoing, "bytesSent") ?? 0,
    received: total(incoming, "bytesReceived") ?? 0,
  };
}

function reportsOn(reports: readonly RtcReport[], type: string, kind: TrackKind): RtcReport[] {
  return reports.filter((report) => report.type === type && (report.kind ?? report.mediaType) === kind);
}

/**
 * More than one pair can pass, which is why callers take the slowest.
 */
function isPathInUse({ type, nominated, selected, state }: RtcReport): boolean {
  return (
    type === "candidate-pair" && (String(nominated) === "true" || selected === true || state === "succeeded")
  );
}

/**
 * Reads numbers given as text too, and drops missing fields, so the result can be shorter than the
 * reports.
 */
function numbers(reports: readonly RtcReport[], name: string): number[] {
  return reports.map((report) => Number.parseFloat(String(report[name]))).filter(Number.isFinite);
}

/**
 * Undefined means that nothing was reported, which differs from a sum of 0.
 */
function total(reports: readonly RtcReport[], name: string): number | undefined {
  const found = numbers(reports, name);
  return found.length > 0 ? found.reduce((sum, one) => sum + Math.trunc(one), 0) : undefined;
}
