document.documentElement.lang ||= 'en';
