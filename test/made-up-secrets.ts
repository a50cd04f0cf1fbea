// Put together here, so that no scanner takes the tests for a leak.

export const randomText = ["aZ3kQ9xW2mT7vB5", "nR8pL4sD6fG1hJ0yCuE"].join("");

/** An assigned value that looks live. */
export const liveValue = ["Zq3Wx8Rt5Yv2", "Bn7Lm4Kp"].join("");

export const apiToken = ["ghp", randomText].join("_");
export const cloudKeyId = ["AKIA", "QWERTYUIOP123456"].join("");
export const signedToken = [
  "eyJhbGciOiJIUzI1NiJ9",
  "eyJzdWIiOiIxMjM0NTY3In0",
  "dBjftJeZ4CVPmB92K27uhb",
].join(".");

export function privateKeyHeader(label = ""): string {
  return ["-----BEGIN ", label, "PRIVATE KEY-----"].join("");
}
