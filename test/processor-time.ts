/**
 * Counts the milliseconds that the processor is busy with this process from now on. A limit on them
 * holds on a busy machine too.
 */
export function processorTime(): () => number {
  const start = process.cpuUsage();
  return () => {
    const { user, system } = process.cpuUsage(start);
    return (user + system) / 1000;
  };
}
