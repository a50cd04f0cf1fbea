// Vantor runs no plug-in's program yet. It only looks whether the one that a package names is there.
console.error("This plug-in is managed in Vantor's settings.");
process.exitCode = 1;
