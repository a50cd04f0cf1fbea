/** Calls `onTick` with the seconds that are left, once a second, and settles at zero. */
export function brew(seconds, onTick) {
  return new Promise((resolve) => {
    let left = seconds;
    const timer = setInterval(() => {
      left -= 1;
      onTick(left);
      if (left > 0) return;
      clearInterval(timer);
      resolve();
    }, 1000);
  });
}

export function formatTime(seconds) {
  const minutes = Math.floor(seconds / 60);
  return `${minutes}:${String(seconds % 60).padStart(2, "0")}`;
}
