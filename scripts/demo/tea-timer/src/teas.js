/** Water in degrees Celsius, time in seconds. */
export const teas = {
  green: { water: 75, seconds: 120 },
  black: { water: 95, seconds: 240 },
  herbal: { water: 100, seconds: 420 },
  white: { water: 80, seconds: 180 },
};
