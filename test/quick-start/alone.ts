/** What lets this process start programs quickly is not for these programs, which would hand it on and on. */
delete process.env['LD_PRELOAD'];
